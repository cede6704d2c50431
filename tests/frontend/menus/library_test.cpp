// The library, worked with the mouse and the keyboard.
#include <doctest/doctest.h>

#include "base/environment.h"
#include "base/files.h"
#include "core/saves/save_lock.h"
#include "core/services/fs/host_paths.h"
#include "frontend/boot/boot.h"
#include "frontend/settings/store.h"
#include "frontend/ui/windows/recompile.h"
#include "support/clicking.h"
#include "support/library_scenes.h"
#include "support/packaged.h"

using namespace frontend;
using namespace std::chrono_literals;
using platform::Key;

namespace {

// The low 16 bits are enough to tell the made-up games apart and keep the expected lists short.
std::vector<u64> ids_of(const std::vector<RecompileRequest>& requests) {
    std::vector<u64> ids;
    for (const RecompileRequest& request : requests) ids.push_back(request.title_id & 0xFFFF);
    return ids;
}

} // namespace

TEST_CASE_FIXTURE(Clicking, "a game whose save another program plays on starts once the player has agreed") {
    app.data_dir = folder.path;
    boot("marks");
    // The title is booted once only to learn its program id, from which the folder of its save
    // follows.
    const auto save = core::savedata_dir(folder / "user", running_program_id(app.game).value());
    stop_game(app);
    REQUIRE(base::create_folders(save));
    // The lock held here plays the part of the other program; the folder has to exist before it
    // can be locked.
    auto elsewhere = *core::lock_save(save);
    REQUIRE(elsewhere);

    const ui_command::StartGame start{title_file("marks.cxi")};
    // "Not now" leaves the game unstarted, and the next start asks again; "Play anyway" starts it
    // although the lock is still held.
    for (const char* answer : {"Not now", "Play anyway"}) {
        run_ui_command(app, start);
        settle();
        CHECK_FALSE(app.game);
        click(answer);
        CHECK_FALSE(shows(answer));
    }
    CHECK(app.game);

    // Without a window nobody can be asked, so the game starts at once and the journal says that
    // the save is in use.
    app.args.headless = 1;
    REQUIRE(start_or_ask(app, start.path));
    CHECK((app.game && log.has("another morvek runs this game")));

    stop_game(app);
    // With the lock let go, the start has to go through without a question, so there is no answer
    // to click.
    elsewhere.reset();
    app.args.headless.reset();
    run_ui_command(app, start);
    CHECK(app.game);
}

TEST_CASE_FIXTURE(Clicking, "from the first start to a running game and back, without a file being edited") {
    put_file(folder / "games/marks.cxi", *base::read_file(title_file("marks.cxi")));
    settle();
    CHECK(shows("no games folder yet"));
    CHECK_FALSE(is_enabled("Refresh"));

    // This is the second button of that name in the window. `pick` has not been set yet, and the
    // hint still asks for a folder afterwards.
    click({"Choose folder…", "Library", 1});
    CHECK(picker_title == "Where your games are");
    CHECK(shows("Pick the folder your games are in to see them here."));
    pick = folder / "games";
    click("Choose folder…");
    // The scan does not finish within the click, so the test waits for its result to show.
    wait_until([&] { return shows("▶ Play"); });
    // The settings are read from disk again, which shows that the choice was stored and not only
    // kept in memory.
    CHECK(load_settings().settings.games == folder / "games");

    CHECK_FALSE(shows("Folders inside it are not searched."));
    // The file in the inner folder brings up the note about folders, and the empty one is listed
    // with its problem instead of being left out.
    put_file(folder / "games/another/marks.cxi", "");
    put_file(folder / "games/broken.3ds", "");
    click("Refresh");
    wait_until([&] { return shows("Empty, its download may not have finished"); });
    CHECK(shows("Folders inside it are not searched."));

    click("▶ Play");
    CHECK(app.game.value().path == folder / "games/marks.cxi");
    CHECK_FALSE(shows("Refresh"));
    press(Key::Escape);
    click("Back to the library");
    CHECK_FALSE(app.game);

    // The file changes after the scan, so the list still offers it and the failure only comes out
    // on starting it.
    put_file(folder / "games/marks.cxi", "no game any more");
    click("▶ Play");
    CHECK(shows(app.ui.message.value()));
    run_frames(40);
    press(Key::Enter);
    CHECK_FALSE(app.ui.message);

    // A folder that is gone and one that is empty are told apart: the first gives the reason it
    // can't be read, the second names the kinds of file looked for.
    REQUIRE(base::remove_tree(folder / "games"));
    click("Refresh");
    wait_until([&] { return app.library.problem.has_value(); });
    CHECK(shows("This folder can't be read: " + app.library.problem.value()));
    REQUIRE(base::create_folders(folder / "games"));
    click("Refresh");
    wait_until([&] { return shows("No .3ds, .cci, .cxi or .cia files in that folder."); });
    CHECK(shows("Folders inside it are not searched."));
}

TEST_CASE_FIXTURE(Clicking, "the keyboard brings the whole row that it reaches into view") {
    fill_library(app);
    for (u32 number = 10; number < 30; ++number)
        app.library.entries.push_back(made_up_game(number, fmt::format("Game {}", number)));
    stage();
    for (int presses = 0; presses < 27; ++presses) press(Key::ArrowDown);
    // As far as the view reaches; from there on, each row comes in at the top.
    for (int presses = 0; presses < 16; ++presses) press(Key::ArrowUp);
    for (int presses = 0; presses < 6; ++presses) {
        press(Key::ArrowUp);
        size_t cut_off = 0;
        // An element that begins above the view's top edge and ends below it is cut in half.
        // Counting those of the library finds a row that was brought in only partly.
        for (const gui::Element& element : app.window.gui->elements())
            cut_off += element.window == "Library" && element.box.y < element.view.y &&
                       element.box.y + element.box.height > element.view.y;
        CHECK(cut_off == 0);
    }
}

TEST_CASE_FIXTURE(Clicking, "paging through the list never leaves it") {
    // With no folder set the library shows its first-start text, so a name is given here, though
    // the entries are put in by hand.
    app.settings.games = "many";
    for (u32 number = 0; number < 200; ++number)
        app.library.entries.push_back(made_up_game(number, fmt::format("Game {}", number)));
    for (int files = 0; files < 3; ++files)
        app.library.entries.push_back({.name = "No game", .problem = "Empty"});
    stage();
    // End goes to the last rows, and PageDown from there has nowhere to go, so the files at the
    // end have to stay in view.
    for (const Key key : {Key::End, Key::PageDown}) {
        press(key);
        CHECK(shows("No game"));
    }
    // First to the top of what is in view.
    for (int pages = 0; pages < 2; ++pages) press(Key::PageUp);
    CHECK_FALSE(shows("No game"));
}

TEST_CASE("a click on the dimmed library closes what has a cross, and answers no question") {
    Clicking user({1400, 1000});
    UiState& ui = user.app.ui;
    // The target is the library's own button, which lies behind whatever is open. Clicking there
    // tests the dimmed area, and with nothing open it presses the button.
    const Target behind("Settings", "Library");
    user.click("Multiplayer");
    ui.recompile_prompt.emplace();
    ui.message = "A message";
    user.click(behind);
    // The message lies on top and wants an answer, so the click closes neither it nor the window
    // below it.
    CHECK((ui.message && ui.multiplayer_open));
    user.click("OK");
    user.click(behind);
    // Multiplayer can simply be closed, so the click does that; the question about recompiling
    // stays until one of its buttons is used.
    CHECK((ui.recompile_prompt && !ui.multiplayer_open));
    user.click("Not now");

    // Also by a double click.
    user.click(behind);
    // The click above opened the settings. The second half of a double click now lands on the
    // dimmed library and must not close them again.
    for (const bool down : {true, false})
        user.send(platform::MouseButtonEvent{platform::MouseButton::left, down});
    user.click("Filter");
    user.click(behind);
    // With the list of a setting open, the click closes only that list.
    CHECK((ui.settings_open && !user.shows("Sharp")));
    for (int frame = 0; frame < 10; ++frame) user.settle();
    // That click brings the program's own window back.
    user.send(platform::FocusGained{});
    for (const bool down : {true, false})
        user.send(platform::MouseButtonEvent{platform::MouseButton::left, down});
    user.settle();
    CHECK(ui.settings_open);

    user.click("Window scale", 0.2f);
    // The keys leave the control in use at a scale of 3. The click behind still closes the window,
    // and the value stays.
    for (const Key key : {Key::ArrowDown, Key::ArrowUp, Key::Space, Key::ArrowRight}) user.press(key);
    user.click(behind);
    CHECK((!ui.settings_open && user.app.settings.scale == 3));
}

TEST_CASE("no game in the list moves when another starts to recompile") {
    // How a row breaks into lines depends on the width, so narrow and wide windows are both tried.
    for (const u32 width : {400, 640, 800}) {
        Clicking user({width, 700});
        App& app = user.app;
        app.settings.games = "games";
        for (u32 number = 0; number < 8; ++number)
            app.library.entries.push_back(made_up_game(number, fmt::format("Game {}", number)));
        app.library.entries[1].name = "A name that is so long that it takes more than one line";
        user.stage();
        // The place is taken while nothing is queued. Both waiting and compiling add to row 1,
        // whose long name already wraps, and neither may push down the rows beneath it.
        const f32 place = user.find("Game 3")->box.y;
        app.jobs.recompile_queue = {{app.library.entries[1].path, app.library.entries[1].program_id}};
        user.settle();
        CHECK(user.find("Game 3")->box.y == place);
        app.jobs.recompile_queue.clear();
        app.jobs.recompile_jobs = {made_up_job(app.library.entries[1], job::Compiling{45, 90})};
        user.settle();
        CHECK(user.find("Game 3")->box.y == place);
    }
}

TEST_CASE_FIXTURE(Clicking, "frames go on while a scan is pending, and it hides the old list") {
    fill_library(app);
    // Nothing is ever sent on this channel, so the scan stays pending until it is asked to stop.
    // "Refresh" has to do that and start a scan of its own, or the wait below would not end.
    REQUIRE(app.library.scan.start("slow disk", [](std::stop_token stop) {
        base::Channel<int>().receive(stop);
        return ScanResult{};
    }));
    settle();
    CHECK(shows("Looking for games…"));
    CHECK_FALSE(shows("Apple Orchard"));
    click("Refresh");
    wait_until([&] { return !shows("Looking for games…"); });
}

TEST_CASE_FIXTURE(Clicking, "a picker that is missing, or a path that cannot be kept, is a message") {
    pick = base::fail("none is installed");
    click("Choose folder…");
    CHECK(app.ui.message.value().starts_with("This desktop can't show a file picker."));
    CHECK(log.has("no file picker, none is installed"));
    click("OK");

    // Neither path can be written as UTF-8: on Windows it is half of a surrogate pair, elsewhere a
    // byte that does not occur in UTF-8. The settings are text, so such a folder is refused.
    pick = base::on_windows ? std::filesystem::path(std::wstring(1, 0xD800)) : std::filesystem::path("\xFF");
    click("Choose folder…");
    CHECK(app.ui.message.value().ends_with("can't be kept in the settings, as its name isn't valid text."));
    CHECK_FALSE(app.settings.games);
}

TEST_CASE_FIXTURE(
    Clicking, "a picker that has long been silent gets another beside it, and the answer of either counts") {
    std::vector<base::Channel<platform::Picked>> opened;
    // The test keeps one end of each picker's channel and the program gets the other, so the test
    // decides when each of them answers.
    app.pickers.show = [&](const auto&, const auto&) { return opened.emplace_back(); };
    // The clock moves 15 seconds after each of the first two clicks. After 15 the picker still
    // counts as open, after 30 a second one is opened, and the fourth click comes too early for a
    // third.
    for (const size_t expected : {1, 1, 2, 2}) {
        click("Choose folder…");
        CHECK(opened.size() == expected);
        if (expected == 1) app.pacing.frame_clock = now += 15s;
    }
    // The newer picker answers first and the older one after it. Both answers are taken, so the
    // later one ends up in the settings.
    for (const std::string name : {"second", "first"}) {
        put_file(folder / name / "marks.cxi", "");
        opened.back().send(folder / name);
        opened.pop_back();
        settle();
        CHECK(app.settings.games == folder / name);
    }
}

TEST_CASE_FIXTURE(Clicking,
                  "a row says what is known of its game, and each of its buttons acts on that game") {
    fill_library(app);
    const auto& entries = app.library.entries;
    stage();
    for (const char* text :
         {"0004000000AB0001", "recompiled", "recompiled by an older version", "mods", "own settings",
          "update 4.2.0", "DLC", "waiting to recompile", "failed, the disk is full"})
        CHECK_MESSAGE(shows(text), text);
    CHECK(shows({"▶ Play", "", 5}));
    CHECK_FALSE(shows({"▶ Play", "", 6}));

    click({"▶ Play", "", 4});
    CHECK(take_command<ui_command::StartGame>().value().path == entries[4].path);
    click({"Mods", "", 5});
    CHECK(take_command<ui_command::OpenModsFolder>().value().title_id == entries[5].program_id);
    click("Recompile again");
    CHECK(ids_of(take_command<ui_command::Recompile>().value().requests) == std::vector<u64>{0});
    click("Recompile");
    CHECK(take_command<ui_command::Recompile>().value().requests.at(0).image == entries[4].path);
    // Rows 2 and 3 are the job that runs and the game that waits, so theirs are the only two
    // "Cancel" buttons, numbered from zero.
    for (const size_t row : {2, 3}) {
        click({"Cancel", "", row - 2});
        CHECK(take_command<ui_command::CancelRecompile>().value().title_id == entries[row].program_id);
    }
    click("Cancel the 1 waiting");
    CHECK(take_command<ui_command::CancelWaitingRecompiles>());

    // Titles that are being recompiled or wait for it are left out, and none comes twice. One that has failed
    // is tried again.
    for (LibraryEntry& entry : std::span(app.library.entries).subspan(1, 5)) entry.stale = true;
    app.library.entries[5].program_id = entries[1].program_id;
    click("Recompile outdated (2)");
    CHECK(ids_of(take_command<ui_command::Recompile>().value().requests) == std::vector<u64>{1, 4});

    click({"Settings", "Library", 3});
    CHECK(app.ui.game_settings_for.value().name == "Cave Runner");
    click("Close");
    click("Choose folder…");
    CHECK(take_command<ui_command::ChooseGamesFolder>());
    click("Refresh");
    CHECK(take_command<ui_command::RescanLibrary>());
    click("Multiplayer");
    CHECK(app.ui.multiplayer_open);
    // The button's label carries its count, so the one with 1 was not clicked: by then it read 2.
    CHECK(untouched("Library") == "Recompile outdated (1)");
}

TEST_CASE_FIXTURE(Clicking, "cancelling reaches the job and the queue, and the mods folder is made") {
    // An empty search path keeps the test from opening a real file manager on the desktop.
    const ScopedVariable no_file_manager("PATH", "");
    fill_library(app);
    // A second waiting title shows that "Cancel" on a row takes only its own game out of the
    // queue.
    app.jobs.recompile_queue.push_back({"x", 77});
    click({"Cancel", "", 1});
    CHECK(ids_of(app.jobs.recompile_queue) == std::vector<u64>{77});
    click("Cancel the 1 waiting");
    // Emptying the queue must not touch the job that runs. That one is stopped by its own flag,
    // which its "Cancel" sets without a word to the other job.
    CHECK((app.jobs.recompile_queue.empty() && !*app.jobs.recompile_jobs[0].stop));
    click("Cancel");
    CHECK((*app.jobs.recompile_jobs[0].stop && !*app.jobs.recompile_jobs[1].stop));

    // A plain file stands where the data folder should be, so no folder can be made inside it.
    put_file(folder / "a file", "");
    app.data_dir = folder / "a file";
    click("Mods");
    CHECK(app.ui.message.value().starts_with("The mods folder can't be made: "));
    // Windows finds its file manager without the search path.
    if (base::on_windows) return;
    click("OK");
    app.data_dir = folder.path;
    click("Mods");
    for (const char* inner : {"romfs", "textures"})
        CHECK(base::is_folder(folder / "mods/0004000000AB0000" / inner));
    CHECK(log.has("showing "));
}

TEST_CASE_FIXTURE(Clicking, "the offer of a compiler is taken or left") {
    stage();
    // The question is open for as long as there are requests in it, and either answer clears it.
    // Only the first one passes them on.
    app.ui.recompile_prompt = {{"a", 1}, {"b", 2}};
    click("Download it and recompile");
    CHECK(ids_of(take_command<ui_command::RecompileWithDownload>().value().requests) ==
          std::vector<u64>{1, 2});
    CHECK_FALSE(app.ui.recompile_prompt);

    app.ui.recompile_prompt = {{{"a", 1}}};
    click("Not now");
    CHECK((take_commands().empty() && !app.ui.recompile_prompt));
    CHECK(untouched("Recompile") == "");
}

TEST_CASE("a job's bar and its text") {
    // The expected bars fit 0.05 + 0.9 × done / total: 45 of 90 gives 0.5 and 9 of 10 gives 0.86.
    // With a total of zero it stays at 0.05, and 9 of 2 would give 4.1 and is held at 1. The time
    // is 125 seconds, hence 2:05.
    const std::tuple<JobState, f32, std::string> rows[] = {
        {job::Downloading{0.333f}, 0.333f, "downloading the compiler, 33%, 2:05"},
        {job::FindingCode{}, 0.05f, "finding the code, 2:05"},
        {job::Compiling{45, 90}, 0.5f, "compiling 45 of 90, 2:05"},
        {job::Compiling{0, 0}, 0.05f, "compiling 0 of 0, 2:05"},
        {job::Compiling{9, 2}, 1, "compiling 9 of 2, 2:05"},
        {job::Compiling{9, 10, true}, 0.86f, "9 of 10, one takes long, 2:05"},
        {job::Installing{}, 0.95f, "installing, 2:05"},
    };
    for (const auto& [state, fraction, text] : rows) {
        const JobProgress progress = progress_of(made_up_job({}, state), Instant{125s});
        CHECK(progress.fraction == doctest::Approx(fraction));
        CHECK(progress.text == text);
    }
}

TEST_CASE_FIXTURE(Clicking,
                  "two thousand games cost a screenful of rows and one texture, and the last can be played") {
    app.settings.games = "many";
    for (u32 i = 0; i < 2000; ++i) app.library.entries.push_back(made_up_game(i, fmt::format("Game {}", i)));
    std::set<u64> textures;
    size_t icons_sent = 0;
    // This follows the textures as a renderer would: updates first, then those to free, and after
    // that each mesh has to use one that still exists. Updates 50 wide are counted as icons.
    paint = [&](const display::OverlayFrame& overlay) {
        for (const auto& update : overlay.texture_updates) {
            textures.insert(update.id);
            icons_sent += update.width == 50;
        }
        for (const u64 id : overlay.textures_to_free) textures.erase(id);
        for (const auto& mesh : overlay.meshes) REQUIRE(textures.contains(mesh.texture));
    };
    stage();
    point_at("Game 1");
    for (int turns = 0; turns < 400 && !shows("Game 1999"); ++turns) {
        turn_wheel(-10);
        // The bound holds at each step of the scrolling, so only the rows near the view are built
        // and not all two thousand.
        REQUIRE(app.window.gui->elements().size() < 140);
    }
    turn_wheel(-10);
    // Each icon is sent once, even though its row may be drawn in many frames, and the number of
    // textures does not grow with the games.
    CHECK(icons_sent == 2000);
    CHECK(textures.size() == 2);

    // Only buttons that are drawn can be counted, so the number of the last one has to be found
    // and is far below 1999.
    size_t last = 0;
    while (shows({"▶ Play", "", last + 1})) ++last;
    click({"▶ Play", "", last});
    CHECK(take_command<ui_command::StartGame>().value().path == "game 1999.cci");
}

TEST_CASE_FIXTURE(Clicking, "the library's picture is the last one chosen, no larger than a screen needs") {
    const auto put_picture = [&](std::string_view name, u32 width, u32 height) {
        REQUIRE(base::write_png(folder / name, std::vector<u8>(width * height * 4, 200), width, height));
        return folder / name;
    };
    std::vector<u64> freed;
    paint = [&](const display::OverlayFrame& overlay) {
        std::ranges::copy(overlay.textures_to_free, back_inserter(freed));
    };
    app.settings.background = put_picture("first.png", 10, 10);
    stage();
    // The picture changes right after the first was asked for, so the one that ends up on show has
    // to be the second, even if the first is still being decoded.
    app.settings.background = put_picture("wide.png", 4000, 100);
    wait_until([&] { return app.ui.background_texture != nullptr; });
    const gui::TextureInfo shown = *app.ui.background_texture;
    // The picture is brought down to a width of 2560, a factor of 0.64, which makes its height of
    // 100 into 64.
    CHECK(std::pair(shown.width, shown.height) == std::pair(2560u, 64u));

    put_file(folder / "damaged.png", "\x89PNG");
    app.settings.background = folder / "damaged.png";
    wait_until([&] { return app.ui.message.has_value(); });
    CHECK(app.ui.message->starts_with(
        fmt::format("could not open {}, ", base::path_to_text(folder / "damaged.png"))));
    // The picture shown before is freed exactly once when the damaged one replaces it, and a
    // second time would be an error in the renderer's books.
    CHECK(std::ranges::count(freed, shown.id) == 1);
    click("OK");
    // After the message is closed nothing is pending, so the damaged file is not tried over and
    // over.
    CHECK((!app.ui.message && !app.ui.background_texture && !app.ui.background_decode.pending()));
}

TEST_CASE_FIXTURE(Clicking, "a long failure takes two lines of its row, and its help has all of it") {
    fill_library(app);
    std::string reason;
    // The reason comes to 480 characters, far more than two lines of a row can hold.
    for (int i = 0; i < 60; ++i) reason += "no room ";
    app.jobs.recompile_jobs[1] = made_up_job(app.library.entries[4], job::Failed{reason});
    stage();
    CHECK(find("failed, " + reason)->box.height < 40);
    rest_on("failed, " + reason);
    REQUIRE(shows({"failed, " + reason, "", 1}));
    // The row and its help have the same text, so the help is the second element of that name. It
    // is tall because it shows all the lines.
    CHECK(find({"failed, " + reason, "", 1})->box.height > 100);
}
