/*
 * Records a windowed run of a title, replays it without a window, and compares pixels, mapped
 * memory and the recordings themselves. A second test replays on top of existing saves and then
 * looks at what is left of them. Environment variables switch recording and replay on, so each has
 * to be set before the run that it is for, and it lasts until its scope ends.
 */
#include <doctest/doctest.h>

#include <cstring>

#include "base/environment.h"
#include "frontend/start/headless.h"
#include "frontend/start/windowed.h"
#include "support/playing.h"
#include "support/titles.h"

#include "core/system.h"

using namespace platform;

namespace {

/// Both screens, and every page that the title can read.
std::vector<u8> all_that_shows(core::System& system) {
    std::vector<u8> bytes = software_screen_pixels(system, core::Screen::top);
    const std::vector<u8> bottom = software_screen_pixels(system, core::Screen::bottom);
    bytes.insert(bytes.end(), bottom.begin(), bottom.end());
    // A page with no pointer in the table is left out. The others follow in the order of the
    // mappings, so two runs compare equal only if they also have the same pages.
    for (const memory::PageMapping& mapping : system.memory.mapped_pages())
        if (const u8* page = system.memory.mapped[mapping.page])
            bytes.insert(bytes.end(), page, page + memory::page_size);
    return bytes;
}

std::vector<u8> play_the_cube() {
    Playing playing;
    playing.app.settings.hardware_rasterizer = false;
    playing.boot("cube");
    playing.open_window({400, 480});
    const WindowEvent events[] = {KeyEvent{Key::KeyX, true}, KeyEvent{Key::KeyL, true},
                                  CursorMoved{100, 300},     MouseButtonEvent{MouseButton::left, true},
                                  CursorMoved{160, 340},     MouseButtonEvent{MouseButton::left, false},
                                  KeyEvent{Key::KeyL, false}};
    playing.run_frames(4);
    // Each event gets two frames of its own, which makes 4 + 7 * 2 = 18 frames. The replay has to
    // run just as many to end at the same point.
    for (const WindowEvent& event : events) {
        on_window_event(playing.app, event);
        playing.run_frames(2);
    }
    REQUIRE(playing.app.game->frame_number == 18);
    return all_that_shows(playing.system());
}

} // namespace

TEST_CASE("a headless replay ends where the player's run ended") {
    const TempFolder folder;
    const std::string file = base::path_to_text(folder / "run.txt");
    const ScopedVariable record{"MORVEK_RECORD", file};
    // The player's console is gone when this returns, so the recording is read after its run has
    // ended.
    const std::vector<u8> played = play_the_cube();
    const std::string recording = *base::read_text_file(folder / "run.txt");
    // The drag ends at 160, 340 in a window of 400 by 480. The bottom screen is 320 wide and
    // centred below the 240 lines of the top one, so the title is touched at 160 - 40 = 120 and
    // 340 - 240 = 100.
    CHECK(recording.find(" 1 1.0 0.0 120 100 ") != recording.npos);

    // Recording is still on, so the replay is recorded too. It goes to run-2.txt, and run.txt
    // stays as it was.
    const ScopedVariable replay{"MORVEK_REPLAY", file};
    Playing again;
    again.app.settings.hardware_rasterizer = false;
    again.app.args.game_path = title_file("cube.cxi");
    REQUIRE(run_headless(again.app, 18));
    // The inner parentheses give doctest a single bool, so a failure doesn't print both vectors.
    CHECK((all_that_shows(again.system()) == played));

    CHECK(*base::read_text_file(folder / "run.txt") == recording);
    CHECK(*base::read_text_file(folder / "run-2.txt") == recording);
}

TEST_CASE("a replay plays on the player's saves and leaves them as they are") {
    Playing playing;
    playing.app.data_dir = playing.folder.path;
    playing.app.args.game_path = title_file("files.cxi");
    const auto play = [&] {
        REQUIRE(run_headless(playing.app, 60));
        return printed_text(playing.system());
    };
    CHECK(play().starts_with("formatting\nthis is run 1\n"));
    // A link to something that is gone can't be copied, and nothing misses it.
    if (!base::on_windows) std::filesystem::create_symlink("gone", playing.folder / "user/link");

    REQUIRE(base::write_file(playing.folder / "run.txt", "clock 3786825600000\n"));
    std::filesystem::path copy;
    {
        const ScopedVariable replay{"MORVEK_REPLAY", base::path_to_text(playing.folder / "run.txt")};
        CHECK(play().starts_with("this is run 2\n"));
        // The game goes before the folder that it plays in. The exchange then hands over the owner
        // of the copy, which is destroyed at the end of the statement, after its path has been
        // taken.
        playing.app.game.reset();
        copy = *std::exchange(playing.app.replay_saves, nullptr);
    }
    CHECK_FALSE(base::path_exists(copy));
    // Run 2 comes up a second time, because the replay counted in its copy and not in the player's
    // saves.
    CHECK(play().starts_with("this is run 2\n"));
}
