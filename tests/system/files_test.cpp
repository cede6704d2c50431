/*
 * Runs titles that write files or load modules, and checks what they print together with what is
 * then in the data folder. Each case has a folder of its own, and a console is destroyed before
 * its files are read or another console takes over the folder, except where the case is about a
 * save that is still under way. The diary titles print a line as each save begins and ends, and
 * the helpers stop them between those lines to save a state, load one or end the game.
 */
#include <doctest/doctest.h>

#include "base/files.h"
#include "core/saves/save_journal.h"
#include "core/state/save_state.h"
#include "frontend/boot/boot.h"
#include "frontend/states/slots.h"
#include "support/eventually.h"
#include "support/log_capture.h"
#include "support/packaged.h"
#include "support/playing.h"
#include "support/sandbox.h"
#include "support/titles.h"

using namespace core;

TEST_CASE("a title saves, reads its RomFS, and finds its save on the next run") {
    const TempFolder data;
    auto first = boot_title("files", {.data_dir = data.path});
    REQUIRE(run_frames(*first, 60) == StepOutcome::exited);
    CHECK(printed_text(*first) == expected_text("files"));
    CHECK(first->ipc.unhandled_commands.empty());
    CHECK(*base::list_folder(data.path) == std::vector{data / "user"});
    // The first console has to be gone before the second opens the same folder.
    first.reset();

    auto second = boot_title("files", {.data_dir = data.path});
    REQUIRE(run_frames(*second, 60) == StepOutcome::exited);
    CHECK(printed_text(*second).starts_with("this is run 2\n"));
    const auto save = data / fmt::format("user/savedata/{:016X}/slots/count.sav", second->kernel.program_id);
    second.reset();
    // Byte 4 holds the number of runs, which is 2 only if the second run read the count of the
    // first and wrote it back.
    CHECK(*base::read_file(save) == std::vector<u8>{'R', 'U', 'N', 'S', 2, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0});
}

TEST_CASE("the card has a stand-in for the sound firmware, and never in place of the player's own") {
    const TempFolder data;
    const auto card = data / "user/sdmc";
    const auto boot = [&] { return boot_title("hello", {.data_dir = data.path}); };
    // The returned console is dropped at once, so only what a boot leaves on the disk is looked
    // at. Without a card folder, it leaves nothing.
    boot();
    CHECK_FALSE(base::path_exists(data / "user"));
    REQUIRE(base::create_folders(card));
    boot();
    const auto stand_in = card / "3ds/dspfirm.cdc";
    CHECK(*base::size_of_file(stand_in) > 0);
    // From here on the file counts as the player's own, and the next boot must keep its text.
    put_file(stand_in, "a dump");
    boot();
    CHECK(*base::read_text_file(stand_in) == "a dump");

    const auto entries = [&] { return base::list_folder(card)->size(); };
    std::filesystem::rename(card / "3ds", card / "named otherwise");
    put_file(card / "3DS/DspFirm.cdc", "a dump");
    boot();
    // The renamed folder and `3DS` are the two entries. A boot that compared names by case would
    // add `3ds` as a third on a file system that tells them apart.
    CHECK(entries() == 2);
    CHECK(base::list_folder(card / "3DS")->size() == 1);
}

namespace {

/// The page that a diary has in all of its eight files.
u32 page_in(const std::filesystem::path& save) {
    const auto files = *base::list_folder(save);
    REQUIRE(files.size() == 8);
    const auto page = *base::read_file(files.front());
    // A save that was cut off halfway would leave pages of two numbers among the files.
    for (const auto& file : files) CHECK(*base::read_file(file) == page);
    return page.at(0);
}

std::filesystem::path save_of(const System& system) {
    return system.fs.user_dir / "savedata" / fmt::format("{:016X}", system.kernel.program_id);
}

// Goes on frame by frame until the title has printed `line` and its saving is as `saving` says. A
// title that stops before that fails the test.
void play_until(System& system, std::string_view line, bool saving) {
    while (printed_text(system).find(line) == std::string::npos || is_saving(system) != saving)
        REQUIRE(run_frame(system) == StepOutcome::running);
}

} // namespace

TEST_CASE_FIXTURE(Playing,
                  "a game that is ended, or goes on from a state, while it saves finishes its save first") {
    for (const std::string title : {"diary/commits", "diary/rests"}) {
        app.data_dir = folder / title;
        boot(title);
        const auto save = save_of(system());
        play_until(system(), "begins 1", true);
        save_state_slot(app);
        // Saving a state brings the save of one title to its end, while that of the other is still
        // under way afterwards.
        CHECK(is_saving(system()) == title.ends_with("rests"));
        play_until(system(), "begins 2", true);
        load_state_slot(app);
        // The console is back in its first save, but the second one, which was under way when the
        // state was loaded, still has to reach the disk in full.
        CHECK(printed_text(system()).find("begins 2") == std::string::npos);
        // The folder is polled, as the files may still be changing. A file that cannot be read at
        // that moment counts as page 0, and a name with an extension means that the work is not
        // done.
        CHECK(eventually([&] {
            const auto files = base::list_folder(save);
            return files && files->size() == 8 && std::ranges::all_of(*files, [](const auto& file) {
                       return file.extension().empty() && base::read_file(file).value_or({0}).at(0) == 2;
                   });
        }));
        CHECK(page_in(save) == 2);

        // The loaded console has only begun its first save, so it writes page 2 again before it
        // gets to page 3.
        play_until(system(), "begins 2", true);
        play_until(system(), "begins 3", true);
        stop_game(app);
        CHECK(page_in(save) == 3);
        CHECK_FALSE(has_journals(save));
    }
}

TEST_CASE_FIXTURE(
    Playing, "in the middle of a save, neither a pause nor a state that is refused lets the game go on") {
    app.data_dir = folder.path;
    boot("diary/rests");
    // The title has printed that its save ended, yet the console still counts as saving.
    play_until(system(), "ends 1", true);
    ::run_frames(system(), 30);
    app.pacing.paused = true;
    const u64 cycles = elapsed_cycles(system());
    Playing::run_frames(30);
    save_state_slot(app);
    const auto slot = state_slot_path(app, app.ui.state_slot).value();
    // One byte less is enough to have the state refused.
    std::filesystem::resize_file(slot, base::size_of_file(slot).value_or(0) - 1);
    load_state_slot(app);
    CHECK(is_saving(system()));
    CHECK(elapsed_cycles(system()) == cycles);
}

TEST_CASE("a state from the middle of a save makes that whole again, and one that is loaded there leaves the "
          "old one") {
    const TempFolder data;
    auto title = boot_title("diary/commits", {.data_dir = data.path});
    const auto save = save_of(*title);
    play_until(*title, "begins 2", true);
    run_frames(*title, 2);
    const auto state = *save_state(*title, StateRegions::compressed);

    // The disk is now at page 4, well past the state, which was taken two frames into the second
    // save.
    play_until(*title, "ends 4", false);
    REQUIRE(load_state(*title, state));
    play_until(*title, "ends 2", false);
    const auto between = *save_state(*title, StateRegions::compressed);
    play_until(*title, "begins 3", true);
    run_frames(*title, 2);
    // The third save is given up two frames after it began, so page 2 stays whole.
    REQUIRE(load_state(*title, between));
    title.reset();
    CHECK(page_in(save) == 2);
}

TEST_CASE("two modules call each other, wherever they are loaded, and leave nothing behind") {
    const auto system = boot_title("modules");
    const u32 taken = used_bytes(system->memory, FcramRegion::system);
    const LogCapture log(base::LogLevel::warn);
    REQUIRE(run_frames(*system, 60) == StepOutcome::exited);
    CHECK(printed_text(*system) == expected_text("modules"));
    // Every warning has to be the one about a file that is not a CRO, and no other may appear.
    CHECK(log.messages().size() == log.count("is not a CRO"));
    CHECK(system->modules.loaded.size() == 1);
    CHECK(used_bytes(system->memory, FcramRegion::system) == taken);
}

TEST_CASE("a module's objects live on in a saved state") {
    const auto saved = boot_title("modules"), loaded = boot_title("modules");
    while (!printed_text(*saved).ends_with("open doors: 2\n"))
        REQUIRE(run_frames(*saved, 1) == StepOutcome::running);
    // The second console has not run a frame, so the modules' objects and the text printed so far
    // can only come from the state.
    REQUIRE(load_state(*loaded, *save_state(*saved, StateRegions::compressed)));
    REQUIRE(run_frames(*loaded, 60) == StepOutcome::exited);
    CHECK(printed_text(*loaded) == expected_text("modules"));
}
