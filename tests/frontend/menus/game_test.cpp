// What stands over a running title: its menu, cheats, messages, the software keyboard, and the hooks' marks.
#include <doctest/doctest.h>

#include "base/files.h"
#include "base/log/logger.h"
#include "core/version.h"
#include "frontend/start/windowed.h"
#include "frontend/ui/views.h"
#include "platform/clipboard.h"
#include "support/clicking.h"
#include "support/library_scenes.h"
#include "support/titles.h"
#include "support/virtual_gamepad.h"

using namespace frontend;
using namespace std::chrono_literals;
using platform::Key;

namespace {

// The data folder is set before the title boots, so that states and cheats land in the test's own
// folder. The ten frames give the title a past, by which a reset can be told from a game that
// merely goes on.
struct InGame : Clicking {
    InGame() {
        app.data_dir = folder.path;
        boot("marks");
        run_frames(10);
    }

    /// Leaves out the line ends that Windows puts into the clipboard's text.
    static std::string clipboard() {
        std::string text = platform::clipboard_text();
        std::erase(text, '\r');
        return text;
    }
};

} // namespace

TEST_CASE_FIXTURE(InGame, "every button of the menu has its effect") {
    // Escape would close a menu that is already open, so it is pressed only when there is none.
    // The window is named as well, because labels such as "Settings" also stand elsewhere.
    const auto in_menu = [&](const char* button) {
        if (!app.ui.menu_open) press(Key::Escape);
        click({button, "Paused"});
    };
    press(Key::F1);
    CHECK(shows("paused [F1]"));
    in_menu("Resume");
    CHECK_FALSE((app.ui.menu_open || app.pacing.paused));
    // The clicks on the menu lie over the game's screens, and none of them may reach the title as
    // a touch.
    CHECK(hooks.take_calls().find("touch(") == std::string::npos);
    in_menu("Reset");
    // More than ten frames had run by now, so a count below ten can only come from a fresh start.
    CHECK((app.game->frame_number < 10 && !app.ui.menu_open));

    for (const auto& [button, window] : {std::pair("Settings", "Settings"), {"Cheats", "Cheats"}}) {
        in_menu(button);
        click({"Close", window});
    }
    in_menu("Settings for this game");
    CHECK(app.ui.game_settings_for.value().title_id == running_program_id(app.game));
    // This click gives the game a setting of its own, which is what makes the note in the general
    // settings appear further down.
    click("filter");
    click({"Close", "Settings for " + app.game->title});
    in_menu("Settings");
    CHECK(shows("This game has settings of its own, which go over these. They are in Settings for this game, "
                "in the menu."));
    click("Close");
    in_menu("Multiplayer");
    // The flag is read and cleared in one step, so that the window does not lie over the menu for
    // the next button.
    CHECK(std::exchange(app.ui.multiplayer_open, false));

    REQUIRE(base::write_png(folder / "code.png", std::vector<u8>(4), 1, 1));
    pick = folder / "code.png";
    in_menu("Show the camera a picture");
    CHECK((app.effective_settings.camera == CameraChoice::Picture &&
           app.settings.camera_picture == folder / "code.png"));

    // Both variables are set for the length of the test, so that the home folder is the same
    // made-up one whichever of them the system goes by.
    const ScopedVariable home("HOME", "/home/ada"), profile("USERPROFILE", "/home/ada");
    // The quotation opens and is not closed, and a million backslashes follow, so taking typed
    // text out of the report has to cope with a very long line that has no end to find.
    base::journal().add(0, base::LogLevel::info, "test", "keyboard: \"" + std::string(1 << 20, '\\'));
    // Each line tries one thing that the report changes: an address, the home folder, typed text
    // in which an escaped quote does not end the quotation, and backticks that would close the
    // report's code block early.
    for (const char* line :
         {"Bob joined the room from 203.0.113.7:53878", "saved to /home/ada/states/1.state",
          "keyboard: closed with \"a \\\"secret\" on button 1", "```"})
        base::journal().add(0, base::LogLevel::info, "test", line);
    in_menu("Copy info for a report");
    const std::string report = clipboard();
    CHECK(report.starts_with("Name: " + app.game->title));
    CHECK(report.find("Bob joined the room from …") != report.npos);
    CHECK(report.find("saved to ~/states/1.state") != report.npos);
    CHECK(report.find("closed with \"…\" on button 1") != report.npos);
    // The last line of the journal is itself three backticks, so the block around the journal is
    // fenced with four.
    CHECK(report.ends_with("```\n````\n"));
    // The message that confirms the copy has no button for copying; only the one about a fault
    // offers that, as a later test shows.
    CHECK_FALSE(shows({"Copy info for a report", "Morvek"}));
    click("OK");

    fill_in("Slot", "7");
    in_menu("Save state");
    // Saving leaves the menu open, so the slot's new age can be read there, while loading closes
    // it and goes back to the game.
    CHECK((shows("Saved to slot 7") && shows("saved just now")));
    in_menu("Load state");
    CHECK((shows("Loaded slot 7") && !app.ui.menu_open));

    in_menu("Quit");
    // Quitting only records how the program is to end. The fixture runs no loop that would stop on
    // it, so the remaining buttons can still be tried.
    CHECK(app.window.ending.value().ok());
    in_menu("Fullscreen");
    CHECK(app.window.presenter->window.is_fullscreen());
    in_menu("Back to the library");
    CHECK((!app.game && shows("Refresh")));
    // `untouched` names the controls of a window that the test has not used, so a button added to
    // the menu fails here until it is tried above.
    CHECK(untouched("Paused") == "");
}

TEST_CASE_FIXTURE(InGame, "Escape closes what lies on top, until the game goes on") {
    // Each round presses Escape three times: the first opens the menu, the second closes the
    // window that the button opened, and the third closes the menu.
    for (const char* button : {"Settings", "Settings for this game", "Cheats", "Multiplayer"}) {
        press(Key::Escape);
        click({button, "Paused"});
        press(Key::Escape);
        CHECK((app.ui.menu_open && !app.ui.settings_open && !app.ui.game_settings_for));
        CHECK((!app.ui.cheats_open && !app.ui.multiplayer_open));
        press(Key::Escape);
        CHECK_FALSE(app.ui.covers_game());
    }

    press(Key::Escape);
    click("Settings");
    click("Filter");
    // Three layers now lie over the menu: the settings, the list that "Filter" opened, and this
    // message. Each Escape may take away one of them only.
    app.ui.message = "It lies over the list's window.";
    // A message has to have been on show for a while before a key closes it; forty frames are
    // enough for that.
    run_frames(40);
    press(Key::Escape);
    CHECK((!app.ui.message && app.ui.settings_open));
    click("Filter");
    press(Key::Escape);
    CHECK((!shows("Sharp") && app.ui.settings_open));
    press(Key::Escape);
    CHECK((!app.ui.settings_open && app.ui.menu_open));
}

TEST_CASE_FIXTURE(
    InGame,
    "nothing that lies dimmed behind a window can be clicked, and its button brings a window to the front") {
    press(Key::Escape);
    click({"Copy info for a report", "Paused"});
    // The message about the copy lies over the menu, so this click must not stop the game.
    click({"Back to the library", "Paused"});
    CHECK((app.game && app.ui.message));
    run_frames(40);
    press(Key::Enter);
    CHECK((!app.ui.message && app.ui.menu_open));

    click({"Cheats", "Paused"});
    // With the cheats in front, a click on the menu brings it forward without pressing the button
    // under the mouse. The next click on "Cheats" does the same the other way, and of the last two
    // on "Quit" the second one counts.
    click({"Quit", "Paused"});
    CHECK_FALSE(app.window.ending);
    click({"Cheats", "Paused"});
    fill_in("Name", "Moon jump");
    CHECK(app.ui.cheat_name == "Moon jump");
    click({"Quit", "Paused"});
    click({"Quit", "Paused"});
    CHECK(app.window.ending);
}

TEST_CASE_FIXTURE(InGame, "what was open for one game does not lie over the next") {
    press(Key::Escape);
    click({"Cheats", "Paused"});
    fill_in("Code", "D2000000");
    // The first click brings the menu to the front.
    for (int clicks = 0; clicks < 2; ++clicks) click({"Back to the library", "Paused"});
    app.ui.shared_save_prompt = "another.cxi";
    settle();
    // This makes sure that the question really was on show, as otherwise its absence after the
    // start would prove nothing.
    CHECK(shows("Play anyway"));
    run_ui_command(app, ui_command::StartGame{title_file("coins.cxi")});
    settle();
    CHECK_FALSE((shows({"Add", "Cheats"}) || shows("Play anyway")));
    CHECK(app.ui.cheat_code == "");
}

TEST_CASE_FIXTURE(InGame, "the keys for states each work once a frame, however often they are pressed") {
    // The events go straight to `on_window_event` with no frame between them, so five presses of
    // each key fall into the same frame and only the first may count.
    for (const Key key : {Key::F5, Key::F8})
        for (int press = 0; press < 5; ++press)
            for (const bool down : {true, false}) on_window_event(app, platform::KeyEvent{key, down});
    settle();
    CHECK((log.count("saved the state") == 1 && log.count("loaded the state") == 1));
    press(Key::F5);
    CHECK(log.count("saved the state") == 2);
}

TEST_CASE_FIXTURE(InGame, "saving to a slot takes back that it was empty, and no other message") {
    press(Key::F8);
    CHECK(app.ui.message == "Slot 1 has no state saved.");
    for (int press = 0; press < 3; ++press)
        for (const bool down : {true, false}) on_window_event(app, platform::KeyEvent{Key::F5, down});
    // No frame has run since the presses, so the first one saved and took the message back at
    // once, and the other two did nothing.
    CHECK((!app.ui.message && log.count("saved the state") == 1));
    // Slot 1 is the one in use, so saving must not take back what is said about slot 2.
    app.ui.message = "Slot 2 has no state saved.";
    settle();
    press(Key::F5);
    CHECK((app.ui.message && log.count("saved the state") == 2));
}

TEST_CASE_FIXTURE(InGame, "a gamepad's Home button closes what lies on top too") {
    // The hub is started before the virtual gamepad exists, so the pad is plugged in while the
    // program is already listening.
    app.gamepads.hub = *platform::GamepadHub::start();
    VirtualGamepad gamepad("Test pad");
    settle();
    press(Key::Escape);
    click({"Settings", "Paused"});
    // The button is pressed and not let go, so the window closes on the press.
    gamepad.set(VirtualGamepad::guide, true);
    settle();
    CHECK((!app.ui.settings_open && app.ui.menu_open));
}

TEST_CASE_FIXTURE(InGame, "Enter closes a message over a game that has been seen, and is START otherwise") {
    boot("cube");
    const auto start_is_held = [&] { return (app.held.keyboard_pad.buttons & core::button::start) != 0; };
    app.ui.message = "The game stopped on a fault.";
    // The message stands for a hundred frames and more here, far longer than the forty that do
    // otherwise. As keys keep coming, it does not count as seen, and Enter still reaches the game
    // as START.
    for (int taps = 0; taps < 10; ++taps) {
        for (const Key key : {Key::Enter, Key::ArrowRight, Key::NumpadEnter, Key::Space}) press(key);
        run_frames(10);
    }
    send(platform::KeyEvent{Key::Enter, true});
    CHECK((app.ui.message && start_is_held()));
    send(platform::KeyEvent{Key::Enter, false});
    run_frames(40);

    send(platform::KeyEvent{Key::Enter, true});
    settle();
    // This is the same press reported again, as for a key that is kept down. It has already closed
    // the message and must not turn into START; only a new press after the release does.
    send(platform::KeyEvent{Key::Enter, true, true});
    CHECK_FALSE((app.ui.message || start_is_held()));
    send(platform::KeyEvent{Key::Enter, false});
    send(platform::KeyEvent{Key::Enter, true});
    CHECK(start_is_held());
}

TEST_CASE_FIXTURE(InGame, "the slot stays between 1 and 9, only a saved one loads, and running jobs show") {
    fill_library(app);
    press(Key::Escape);
    // `stage` lets the test change each frame's data before it is drawn. Here slot 9 is the only
    // one with a state in it.
    stage([](UiFrame& frame) {
        frame.state_slot_age = frame.ui.state_slot == 9 ? std::optional("saved just now") : std::nullopt;
    });
    CHECK((shows("empty") && shows("interpreted") && shows("1 more waiting to recompile")));
    CHECK((shows("Cave Runner") && !shows("Even Odds")));
    // Nothing is saved in the slot, so this click gives no command, and the one taken below is
    // from "Save state".
    click("Load state");
    click("Save state");
    CHECK(take_command<ui_command::SaveState>());

    // The drag takes the slot from 1 to 4, and the long ones after it run into the limits at 1 and
    // 9. At 9 there is a state, so "Load state" works again.
    drag("Slot", 12);
    CHECK(app.ui.state_slot == 4);
    drag("Slot", -200);
    CHECK(app.ui.state_slot == 1);
    drag("Slot", 200);
    click("Load state");
    CHECK(take_command<ui_command::LoadState>());

    // The pairs sit at the edges of the units, and a part of a unit is dropped: 3599 seconds are
    // 59 whole minutes, 7199 one whole hour and 86399 still 23 hours. A time ahead of the clock,
    // as after it was set back, reads as just now.
    const std::pair<int, std::string> ages[] = {
        {-5, "just now"},        {59, "just now"},         {60, "a minute ago"},
        {120, "2 minutes ago"},  {3599, "59 minutes ago"}, {7199, "an hour ago"},
        {86399, "23 hours ago"}, {86400, "yesterday"},     {259200, "3 days ago"},
    };
    for (const auto& [seconds, text] : ages)
        CHECK(state_age_text(std::chrono::seconds(seconds)) == "saved " + text);
}

TEST_CASE_FIXTURE(InGame, "the keyboard alone works the menu, and its keys are the game's again afterwards") {
    app.ui.message = "It stays in front, and takes Enter once it has been seen.";
    settle();
    // Escape opens the menu beneath the message, and the Enter right after it does nothing, since
    // the message has not been on show long enough.
    press(Key::Escape);
    press(Key::Enter);
    CHECK((app.ui.message && app.ui.menu_open));
    run_frames(40);
    press(Key::Enter);
    CHECK((!app.ui.message && app.ui.menu_open));
    // With the message gone Enter goes to the menu itself, and the control it works there closes
    // the menu.
    press(Key::Enter);
    CHECK_FALSE(app.ui.menu_open);

    const u64 frames = app.game->frame_number;
    press(Key::Escape);
    press(Key::Tab);
    press(Key::ArrowDown);
    press(Key::Space);
    // The frame count going back shows that the keys reached "Reset", and not another button that
    // closes the menu.
    CHECK((app.game->frame_number < frames && !app.ui.menu_open));
    run_frames(10);
    press(Key::ArrowDown);
    // The title prints its buttons as they change. Ending on 80 and then 0 means that it saw this
    // press and its release after the reset.
    CHECK(printed_text(system()).ends_with("buttons 80\nbuttons 0\n"));
}

TEST_CASE_FIXTURE(InGame, "a control that is held down in the menu works as soon as the game goes on") {
    press(Key::Escape);
    send(platform::KeyEvent{Key::ArrowRight, true});
    click({"Resume", "Paused"});
    // The key went down while the menu had the keyboard, so the game does not hold it yet. The
    // next repeat of the same press is what hands it over.
    CHECK(app.held.keyboard_pad.buttons == 0);
    send(platform::KeyEvent{Key::ArrowRight, true, true});
    CHECK(app.held.keyboard_pad.buttons != 0);
}

TEST_CASE_FIXTURE(InGame, "cheats are typed, switched and read again, while the game gets none of it") {
    app.ui.cheats_open = true;
    fill_in("Name", "Moon jump");
    // A code of nothing but blanks is not added, and the name stays in its field.
    fill_in("Code", " ");
    click("Add");
    CHECK(app.ui.cheat_name == "Moon jump");

    platform::set_clipboard_text("D2000000 00000000");
    click("Code");
    // Selecting all lets the paste replace the blank. Enter then starts a second line instead of
    // adding the cheat, which is why two lines are counted below.
    press(Key::KeyA, {.control = true});
    press(Key::KeyV, {.control = true});
    press(Key::Enter);
    // This key is one of the game's buttons, as shown further down, but with the field in use the
    // title must not print it.
    press(Key::KeyX);
    type("D2000000 00000000");
    click("Add");
    CHECK((app.ui.cheat_name + app.ui.cheat_code).empty());
    CHECK(printed_text(system()).ends_with("ready\n"));

    click("Moon jump");
    CHECK((cheats_of(system()).at(0).enabled && cheats_of(system()).at(0).lines.size() == 2));
    // The files go while the cheat is still in the list, so it can only vanish because "Reload"
    // reads the folder again.
    REQUIRE(base::remove_tree(folder / "cheats"));
    click("Reload");
    CHECK_FALSE(shows("Moon jump"));

    // Beside the window, the mouse and the keys play.
    move_mouse(100, 900);
    set_mouse_button(true);
    CHECK(app.held.keyboard_pad.touching);
    set_mouse_button(false);
    // Frames run after the release and again after the key, so that the title sees the touch end
    // before the button changes.
    run_frames(2);
    press(Key::KeyX);
    run_frames(2);
    CHECK(printed_text(system()).ends_with("buttons 1\nbuttons 0\n"));

    std::vector<CheatRow> rows(30, {"Same name", "Its notes"});
    // This row is already switched on, so clicking it has to ask for `enabled` to be false. Its
    // notes stand in the row, while those of the others appear only when the mouse rests on them.
    rows[1] = {"Wide view", "What it does", true, true};
    stage([&](UiFrame& frame) { frame.cheat_rows = rows; });
    click("Wide view");
    const auto enhancement = take_command<ui_command::SetCheatEnabled>().value();
    CHECK((enhancement.index == 1 && !enhancement.enabled && shows("What it does")));
    // Row 1 has another name, so number 28 of the rows named alike, counted from zero, is row 29.
    // The command has to go by the row and not by its name.
    click({"Same name", "", 28});
    CHECK(take_command<ui_command::SetCheatEnabled>().value().index == 29);
    rest_on("Same name");
    CHECK(shows("Its notes"));
    click("Open the cheats folder");
    CHECK(take_command<ui_command::OpenCheatsFolder>());
    click("Close");
    CHECK(untouched("Cheats") == "");
}

TEST_CASE("in a low window, many cheats leave the form in view") {
    Clicking user({800, 480});
    user.app.ui.cheats_open = true;
    user.stage([](UiFrame& frame) { frame.cheat_rows = std::vector<CheatRow>(30, {"A cheat"}); });
    user.settle();
    const gui::Element add = *user.find("Add");
    CHECK(add.box.y + add.box.height <= add.view.y + add.view.height);
}

TEST_CASE_FIXTURE(Clicking, "a title that asks for text waits for it, and gets only what it allows") {
    boot("services");
    run_frames(8);
    // START opens the keyboard, and its key is still down when the field appears.
    send(platform::KeyEvent{Key::Enter, true});
    run_frames(60);
    send(platform::KeyEvent{Key::Enter, false});
    const u64 asked_at = app.game->frame_number;
    CHECK(value_of("Text") == "Nobody");

    // The first text starts out selected, so one Backspace empties the field. Empty text is
    // refused, and neither Enter nor the button lets the title run on.
    press(Key::Backspace);
    press(Key::Enter);
    click("Done");
    CHECK((!is_enabled("Done") && app.game->frame_number == asked_at));

    std::string answer;
    // doctest runs the whole test again for each subcase, so each way of answering starts from a
    // freshly opened and emptied field.
    SUBCASE("by Enter") {
        click("Text");
        type("Zoé 1234567890");
        press(Key::Enter);
        // The title allows eight characters, so the typed text ends after "Zoé 1234"; the journal
        // writes the é as its code.
        answer = "result 2, 8 letters: Zo<00E9> 1234";
    }
    SUBCASE("by its last button") {
        // Eight characters, but nine units.
        fill_in("Text", "1234567🎮");
        CHECK_FALSE(is_enabled("Done"));
        press(Key::Backspace);
        click("Done");
        answer = "result 2, 7 letters: 1234567";
    }
    SUBCASE("by another") {
        click("Cancel");
        answer = "result 1, 0 letters";
    }
    // The title starts over and asks once more. "Nobody" being the answer shows that neither the
    // emptied field nor its state outlived the reset.
    SUBCASE("after a reset, which drops what was typed") {
        run_ui_command(app, ui_command::ResetGame{});
        run_frames(8);
        press(Key::Enter);
        run_frames(60);
        click("Done");
        answer = "result 2, 6 letters: Nobody";
    }
    CHECK(log.has("keyboard: " + answer));
    CHECK_FALSE(app.ui.keyboard);
}

TEST_CASE_FIXTURE(Clicking, "a request that follows another at once starts from its own text") {
    core::KeyboardRequest request{"", "First", 20, {"OK"}};
    stage([&](UiFrame& frame) { frame.keyboard_request = &request; });
    type("Typed");
    CHECK(value_of("Text") == "Typed");
    // The request stays at the same address and only its text changes, so it has to be told from
    // the last one by what it holds.
    request.text = "Second";
    settle();
    CHECK(value_of("Text") == "Second");
}

TEST_CASE_FIXTURE(Clicking, "a title's field has the keyboard again once the settings over it are closed") {
    const core::KeyboardRequest request{.max_length = 20, .buttons = {"OK"}};
    stage([&](UiFrame& frame) { frame.keyboard_request = &request; });
    app.ui.settings_open = true;
    settle();
    press(Key::Escape);
    type("Ada");
    CHECK(value_of("Text") == "Ada");
}

TEST_CASE_FIXTURE(Clicking, "a message over a title's keyboard has Enter to itself, and the field all else") {
    const core::KeyboardRequest request{.max_length = 20, .buttons = {"OK"}};
    stage([&](UiFrame& frame) { frame.keyboard_request = &request; });
    type("Ada");
    press(Key::ArrowLeft);
    // Enter stays down for ten more frames, so a press that closes the message must not go on to
    // answer the keyboard beneath it.
    const auto close_by_enter = [&] {
        send(platform::KeyEvent{Key::Enter, true});
        for (int frame = 0; frame < 10; ++frame) settle();
        send(platform::KeyEvent{Key::Enter, false});
    };
    const std::function<void()> ways_to_close[] = {
        close_by_enter,
        [&] {
            click({"OK", "Morvek"});
        },
        [&] { press(Key::Escape); },
        [&] {
            click({"A message"});
            close_by_enter();
        },
    };
    for (const auto& close : ways_to_close) {
        app.ui.message = "A message";
        settle();
        // The message has only just come up, so this Enter neither closes it nor answers the
        // title.
        press(Key::Enter);
        type("b");
        for (int frame = 0; frame < 10; ++frame) settle();
        close();
        CHECK_FALSE(app.ui.message);
        type("c");
    }
    // ArrowLeft put the caret before the last "a". Each of the four rounds adds "bc" there, so
    // neither the message nor the way it was closed moved the caret or lost a letter.
    CHECK(value_of("Text") == "Adbcbcbcbca");
    CHECK(take_commands().empty());
    press(Key::Enter);
    CHECK(take_command<ui_command::KeyboardAnswer>());
}

TEST_CASE_FIXTURE(Clicking, "a hint that does not fit the field stands above it") {
    core::KeyboardRequest request{"How many?", "", 20, {"OK"}};
    stage([&](UiFrame& frame) { frame.keyboard_request = &request; });
    CHECK_FALSE(shows(request.hint));
    request.hint = "How many? What is sold is gone for good, and so is its gift.";
    settle();
    CHECK(shows(request.hint));
}

TEST_CASE_FIXTURE(Clicking, "a number pad leaves out what is not among its keys") {
    core::KeyboardRequest request{.max_length = 20, .buttons = {"OK"}, .keys = u"0123456789"};
    stage([&](UiFrame& frame) { frame.keyboard_request = &request; });
    // The letters and the blank are dropped one by one, and the digits after them still get in.
    type("ten 10");
    CHECK(value_of("Text") == "10");
}

TEST_CASE("which texts a title accepts") {
    // The longest text allowed is two characters, so these are empty, blank at full length, short,
    // exactly full and too long. The second has an ideographic space, which counts as blank too.
    const std::string texts[] = {"", " \u3000", "a", "ab", "abc"};
    // For each `ValidInput`, which of the texts it accepts.
    const std::string accepted[] = {"yyyyn", "nyyyn", "nnyyn", "ynyyn", "nynyn"};
    for (u8 mode = 0; mode < std::size(accepted); ++mode) {
        const core::KeyboardRequest request{.max_length = 2, .valid = static_cast<core::ValidInput>(mode)};
        std::string answers;
        for (const std::string& text : texts) answers += keyboard_text_acceptable(request, text) ? 'y' : 'n';
        CHECK(answers == accepted[mode]);
    }
}

TEST_CASE_FIXTURE(InGame, "a fault leaves a message, with the report of that moment") {
    for (int line = 0; line < 50; ++line)
        base::journal().add(0, base::LogLevel::info, "test", fmt::format("line {}.", line));
    // The length is given because the code is padded with two zero bytes, at the first of which
    // the string would otherwise end.
    system().title.game->header.product_code = std::string("MVK-P-ABCE\0\0", 12);
    const std::string start = fmt::format("Name: {}\nSerial: {}\nRegion: USA\nOS: ", app.game->title,
                                          title_key(*running_program_id(app.game)));
    system().faulted = true;
    settle();
    // This line comes after the frame that noticed the fault, so the report may not have it: it is
    // kept from that moment and not put together at the click.
    base::journal().add(0, base::LogLevel::info, "test", "later");

    click("Copy info for a report");
    const std::string report = clipboard();
    CHECK(report.starts_with(start));
    CHECK(report.find(fmt::format("\nMorvek version: v{}\nRecompiled: no\nStatus: \nWhat happens: \n\n```\n",
                                  core::version)) != report.npos);
    CHECK(report.ends_with("line 49.\n```\n"));
    // The parts checked above take eleven line ends by themselves, so at most 42 of the fifty
    // lines are in the report, and the oldest are left out.
    CHECK(std::ranges::count(report, '\n') == 53);

    // Another message takes the place of the one about the fault, and the button for the report
    // goes with it. Closing that message also drops the report.
    app.ui.message = "Something else";
    settle();
    CHECK_FALSE(shows("Copy info for a report"));
    click("OK");
    CHECK((!app.ui.message && !app.ui.fault_report));
}

TEST_CASE_FIXTURE(InGame, "no text of a title's holds up the report of its fault") {
    // Each line holds two runs of 16384 backticks with a dot between them, and the last line one
    // run of 32768. The fence has to be one longer than the longest run, so the report ends in
    // 32769 backticks.
    const std::string half(0x4000, '`');
    for (int line = 0; line < 38; ++line)
        base::journal().add(0, base::LogLevel::info, "test", half + "." + half);
    base::journal().add(0, base::LogLevel::info, "test", "keyboard: \"" + std::string(1 << 20, '\\'));
    base::journal().add(0, base::LogLevel::info, "test", half + half);
    system().faulted = true;
    settle();
    click("Copy info for a report");
    CHECK(clipboard().ends_with("\n`" + half + half + "\n"));
}

TEST_CASE_FIXTURE(InGame, "a notice has its time, and the hooks' marks follow the bottom screen") {
    app.ui.message = "A message";
    app.ui.notice = Notice{"A notice", now};
    app.settings.show_fps = true;
    hooks.report = {.marks = {{0, 0, 1}},
                    .corner_text = "corner",
                    .banner_text = "banner",
                    .pointer = HookPointer{319, 239}};
    // The notice is still there after 149 frames and gone after 151, while the message waits to be
    // closed.
    run_frames(149);
    for (const char* text : {"A message", "A notice", "60 fps", "corner", "banner"})
        CHECK_MESSAGE(shows(text), text);
    run_frames(2);
    CHECK((!app.ui.notice && app.ui.message));

    app.effective_settings.layout = display::Layout::bottom_only;
    app.effective_settings.orientation = display::Orientation::east;
    // The canvas is 960 by 1280 pixels at scale 2, so 480 by 640 units. The turned screen fills it
    // with two units to a touch pixel. The middle of (0, 0) lies one unit from the corner, at
    // (479, 1), and that of (319, 239) at (1, 639).
    const UiFrame frame = gather_frame(app, {{960, 1280}, 2});
    const TouchMark mark = frame.touch_marks.at(0), pointer = frame.pointer_mark.value().at;
    CHECK(std::tuple(std::lround(mark.x), std::lround(mark.y), mark.pressed) == std::tuple(479, 1, true));
    CHECK(std::tuple(std::lround(pointer.x), std::lround(pointer.y), pointer.pressed) ==
          std::tuple(1, 639, false));
    app.effective_settings.layout = display::Layout::top_only;
    // With only the top screen drawn there is nowhere for a touch to be marked.
    CHECK(gather_frame(app, canvas).touch_marks.empty());
}
