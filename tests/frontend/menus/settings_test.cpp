// The general settings and a game's own, from the click to the file.
#include <doctest/doctest.h>

#include "base/files.h"
#include "frontend/input/keyboard_pad.h"
#include "frontend/settings/document.h"
#include "frontend/settings/store.h"
#include "memory/memory.h"
#include "support/clicking.h"
#include "support/virtual_gamepad.h"

using namespace frontend;
using platform::Key;

namespace {

/// A control, what is done to it, and the line that this puts into the settings file.
struct Edit {
    std::string control;
    /// An entry of its list, a number to type, "|<" or ">|" for a slider's ends, or nothing for a click.
    std::string input;
    std::string line;
};

/// Edits of what a game can have of its own, in an order in which each control is enabled.
const Edit shared_edits[] = {
    {"Draw the 3D on the GPU", "", "hardware_rasterizer = true"},
    {"Resolution", ">|", "resolution = 8"},
    {"Resolution number", "5", "resolution = 5"},
    {"Texture packs", "", "texture_packs = false"},
    {"Frame interpolation", "", "frame_interpolation = true"},
    {"Window scale", "|<", "scale = 1"},
    {"Window scale number", "9", "scale = 6"},
    {"Screens", "Big top screen, small bottom one", "layout = \"large_top\""},
    {"Rotation", "270 degree", "orientation = \"west\""},
    {"Filter", "Sharp", "filter = \"sharp\""},
    {"Scale by whole numbers only", "", "integer_scale = true"},
    {"Top screen shape", "21:9", "top_shape = \"wide21x9\""},
    {"3D", "Side by side, half width", "stereo = \"half_side_by_side\""},
    {"Depth", "|<", "depth_3d = 0"},
    {"Depth number", "75", "depth_3d = 75"},
    {"Language", "Chinese (Traditional)", "language = \"chinese_traditional\""},
    {"Interpreter only", "", "recompiled = false"},
    {"Recompiled code when there is some", "", "recompiled = true"},
};

// Kept apart from the shared edits because a game's own window is worked with those alone.
const Edit general_edits[] = {
    {"Presented with", "OpenGL", "renderer = \"opengl\""},
    {"Swap eyes", "", "swap_eyes = true"},
    {"Cameras", "Nothing", "camera = \"Nothing\""},
    {"Microphone", "The computer's microphone", "microphone = \"Computer\""},
    {"Volume", "|<", "volume = 0.0"},
    {"Mute", "", "mute = true"},
    {"Show the frame rate", "", "show_fps = true"},
};

// Takes the commands out of the queue by hand and runs them itself, so that the writes an edit
// asks for can be counted. An edit goes through work(), apply() and new_lines() in that order, and
// the text in the last field is what the next comparison starts from.
struct Editing : Clicking {
    Editing() { stage(); }

    /// Runs what was asked for, and gives the number of times that the settings were applied.
    size_t apply() {
        const auto asked = take_commands();
        for (const UiCommand& command : asked) run_ui_command(app, command);
        return std::ranges::count_if(asked, [](const UiCommand& command) {
            return std::holds_alternative<ui_command::ApplySettings>(command);
        });
    }

    // The order of the tests matters: a slider's end and an empty input are recognised before the
    // name of the control is looked at, and what remains is an entry of a list. For a slider the
    // comparison itself is the place to click, false being 0, the left end, and true being 1, the
    // right end.
    void work(const Edit& edit) {
        if (edit.input.empty()) return click(edit.control);
        if (edit.input == "|<" || edit.input == ">|") return click(edit.control, edit.input == ">|");
        if (!edit.control.ends_with(" number")) return choose(edit.control, edit.input);
        click(edit.control);
        type(edit.input);
        press(Key::Enter);
    }

    /// The lines of the file that were not in it before.
    std::string new_lines() {
        // The exchange makes the present text the start of the next comparison. A call whose
        // result is ignored therefore serves to skip changes that are of no interest.
        const std::string before = std::exchange(file, saved_settings());
        // A multiset, because extract() takes out one copy at a time: a line that stood there
        // twice accounts for two in the new text, and a third would be reported. Lines that are
        // gone are not reported. The views point into the two strings, which outlive them.
        std::multiset<std::string_view> old;
        for (const std::string_view line : base::split_lines(before)) old.insert(line);
        std::string added;
        for (const std::string_view line : base::split_lines(file))
            if (!old.extract(line) && !line.empty())
                added += fmt::format("{}{}", added.empty() ? "" : "; ", line);
        return added;
    }

    void check(const Edit& edit) {
        INFO(edit.control);
        work(edit);
        CHECK(apply() == 1);
        CHECK(new_lines() == edit.line);
    }

    // Begins with the defaults as they would be written, although nothing has been saved yet.
    // Otherwise the first edit would report the whole file and not its one line.
    std::string file = *serialize_settings(app.settings);
};

} // namespace

TEST_CASE_FIXTURE(Editing, "each setting is one edit, one line and one write") {
    click("Settings");
    // These are grey at first, so a click near the right end of each must change nothing. Choosing
    // the filter that is already set must not count as an edit either, and the one apply() below
    // covers both.
    for (const char* greyed : {"Resolution", "Texture packs", "Frame interpolation", "Depth", "Opacity"})
        click(greyed, 0.9f);
    choose("Filter", "Smooth");
    CHECK(apply() == 0);

    for (const Edit& edit : shared_edits) check(edit);
    for (const Edit& edit : general_edits) check(edit);
    // It could be clicked among the shared edits, so one of the edits after that has greyed it
    // out.
    CHECK_FALSE(is_enabled("Frame interpolation"));
    CHECK(app.effective_settings == app.settings);
    // The tests below click these.
    CHECK(untouched("Settings") ==
          "A, B, C-stick down, C-stick left, C-stick right, C-stick up, Choose…, Circle pad down, Circle pad "
          "left, Circle pad right, Circle pad up, Close, D-pad down, D-pad left, D-pad right, D-pad up, "
          "Default controller, Default controls, L, R, Select, Start, X, Y, ZL, ZR");
}

TEST_CASE_FIXTURE(Clicking, "pictures are chosen and removed, and nothing is written while nothing changes") {
    // NaN is not equal to itself. A plain comparison of the settings with their last state would
    // find a change in every frame and write the file again and again.
    app.settings.volume = app.settings.background_opacity = NAN;
    click("Settings");
    run_frames(600);
    CHECK(saved_settings().empty());

    pick = folder.path;
    click({"Choose…", "Settings", 0});
    CHECK(load_settings().settings.games == folder.path);

    // Four bytes are one RGBA pixel, the smallest picture that can be loaded.
    REQUIRE(base::write_png(folder / "dot.png", std::vector<u8>(4), 1, 1));
    pick = folder / "dot.png";
    click({"Choose…", "Settings", 1});
    CHECK(picker_title == "A picture for the library");
    click("Opacity", 1);
    CHECK(shows("100%"));
    CHECK(load_settings().settings.background == folder / "dot.png");
    click("Remove");
    CHECK((!load_settings().settings.background && !shows("Remove") && !is_enabled("Opacity")));

    choose("Cameras", "A picture");
    // The same number found the library's button before. With a picture chosen for the cameras it
    // finds theirs, which the title of the picker confirms.
    click({"Choose…", "Settings", 1});
    CHECK(picker_title == "A picture for the cameras");
    CHECK((load_settings().settings.camera_picture == folder / "dot.png" && shows("dot.png")));
    click("Close");
    CHECK_FALSE(app.ui.settings_open);
}

TEST_CASE_FIXTURE(Editing,
                  "the window's scale is set when its slider is let go, the others while they are dragged") {
    click("Settings");
    point_at("Window scale", 1);
    set_mouse_button(true);
    settle();
    // While the button is down the number beside the slider already reads 6, but the setting keeps
    // its 2 until the release.
    CHECK((value_of("Window scale number") == "6" && app.settings.scale == 2));
    set_mouse_button(false);
    CHECK(app.settings.scale == 6);
    // Clears away the command of the scale, so that the count below belongs to the volume alone. A
    // count above one shows that the volume is applied during the drag and not just at its end.
    apply();
    drag("Volume", -40);
    CHECK(apply() == 2);
}

TEST_CASE_FIXTURE(Clicking, "a slider that the keyboard has moved leaves the next click to what is clicked") {
    click("Settings");
    click("Volume");
    // The slider has the keyboard after the click on it. If it kept hold of the input after these
    // keys, the click on Mute would be lost.
    for (const Key key : {Key::ArrowDown, Key::ArrowUp, Key::Space, Key::ArrowRight}) press(key);
    click("Mute");
    CHECK(app.settings.mute);
}

TEST_CASE_FIXTURE(Clicking, "a window stands in the middle until it is moved, and again on another screen") {
    stage();
    click("Settings");
    // The Close button moves along with its window, so its place stands for that of the window.
    const auto close_x = [&] { return find("Close")->box.x; };
    const f32 centered = close_x();
    move_mouse(400, 25);
    set_mouse_button(true);
    move_mouse(300, 25);
    set_mouse_button(false);
    settle();
    CHECK(close_x() == centered - 100);
    // The canvas grows by 200, which moves its middle by 100. The window is expected there, so the
    // 100 that it was dragged to the left no longer count.
    canvas.size.width += 200;
    settle();
    CHECK(close_x() == centered + 100);
}

TEST_CASE_FIXTURE(Editing, "a game's own settings begin as the general ones, and never change those") {
    const Settings general = app.settings;
    app.ui.game_settings_for = GameSettingsTarget{0xAB, "Some game"};
    // Does nothing, as the control is grey until the game has a filter of its own. With nothing to
    // give up, the next click asks for no write either.
    click("Filter");
    click("Follow the general settings in everything");
    CHECK(apply() == 0);

    // The switch beside a control bears the name of its key in the file. Turning it on copies the
    // general value, here 3, into a section named after the game's id in sixteen hex digits.
    // Turning it off again removes the value, and the section goes with its last one.
    click("resolution");
    CHECK(apply() == 1);
    CHECK(new_lines() == "[per_game.00000000000000AB]; resolution = 3");
    click("resolution");
    CHECK((apply() == 1 && app.settings.per_game.empty()));

    for (const Edit& edit : shared_edits) {
        // The key is what stands before the first blank, so "resolution = 8" gives "resolution".
        // Several edits can share a key, and a second click would turn its switch off again, hence
        // the look at its value.
        const std::string key = edit.line.substr(0, edit.line.find(' '));
        if (value_of(key) == "off") click(key);
        // The switch may have written a line of its own. It is applied and skipped here, so that
        // check() sees one write and one line, those of the edit.
        apply();
        new_lines();
        check(edit);
    }
    Settings without_own = app.settings;
    without_own.per_game.clear();
    CHECK(without_own == general);

    click("Follow the general settings in everything");
    CHECK((apply() == 1 && load_settings().settings == general));
    click("Close");
    CHECK_FALSE(app.ui.game_settings_for);
    CHECK(untouched("Settings for Some game") == "");
}

TEST_CASE_FIXTURE(Clicking, "the depth reaches a running title at once") {
    boot("marks");
    // The title reads the depth as a 32-bit float from 0 to 1, so the word from guest memory is
    // reinterpreted and not converted.
    const auto slider = [&] { return std::bit_cast<f32>(bus_read32(guest_memory(system()), 0x1FF81080)); };
    app.ui.settings_open = true;
    choose("3D", "Alternate rows");
    CHECK(slider() == 0.5f);
    click("Depth", 1);
    CHECK(slider() == 1);
    choose("3D", "Off");
    // Off gives 0 although the depth itself was just put to its upper end.
    CHECK(slider() == 0);
}

TEST_CASE_FIXTURE(Clicking, "a key that is pressed for a binding does nothing else") {
    boot("marks");
    press(Key::Escape);
    click("Settings");
    // After each key the checks look for what it might have done besides: paused the game, changed
    // the layout or left the binding waiting. Digit7 comes last, and the checks after the loop
    // rely on finding it on L.
    for (const Key key :
         {Key::F1, Key::F9, Key::Enter, Key::Space, Key::Tab, Key::ArrowUp, Key::Numpad1, Key::Digit7}) {
        click("L");
        CHECK(value_of("L") == "press a key…");
        press(key);
        CHECK(load_settings().settings.keys.l == key);
        CHECK((!app.ui.binding_key && !app.pacing.paused && app.settings.layout == display::Layout::stacked));
    }
    CHECK((value_of("L") == "7" && value_of("D-pad up") == "Up" && value_of("A") == "X"));
    // None of the keys may still count as held for the game.
    CHECK(keyboard_input(app.held.keyboard_pad).buttons == 0);

    click("L");
    // Escape gives up the binding and is used up by that: L keeps its key, and the menu behind
    // stays open.
    press(Key::Escape);
    CHECK((app.ui.menu_open && value_of("L") == "7"));

    // From the keyboard too: the key must not also press the button that waits for it.
    press(Key::Tab);
    press(Key::Tab);
    press(Key::Enter);
    REQUIRE(app.ui.binding_key);
    press(Key::Space);
    CHECK_FALSE(app.ui.binding_key);

    click("L");
    // Closing the window has to end the wait as well, or a later key would be taken for a binding
    // that nobody can see.
    click("Close");
    CHECK_FALSE(app.ui.binding_key);
}

TEST_CASE_FIXTURE(Clicking, "every binding is its own, and each grid has its defaults") {
    app.gamepads.hub = *platform::GamepadHub::start();
    VirtualGamepad gamepad("Test pad");
    // Pushes the stick and lets it go, with frames after each, so that the push is noticed and the
    // stick is at rest before the next row waits for it.
    const auto press_stick = [&] {
        for (const bool down : {true, false}) {
            gamepad.set(VirtualGamepad::right_stick, down);
            settle();
        }
    };
    const std::pair<std::string, std::string> rows[] = {
        {"A", "a"},
        {"B", "b"},
        {"X", "x"},
        {"Y", "y"},
        {"L", "l"},
        {"R", "r"},
        {"Start", "start"},
        {"Select", "select"},
        {"D-pad up", "up"},
        {"D-pad down", "down"},
        {"D-pad left", "left"},
        {"D-pad right", "right"},
        {"Circle pad up", "circle_up"},
        {"Circle pad down", "circle_down"},
        {"Circle pad left", "circle_left"},
        {"Circle pad right", "circle_right"},
        {"ZL", "zl"},
        {"ZR", "zr"},
        {"C-stick up", "c_up"},
        {"C-stick down", "c_down"},
        {"C-stick left", "c_left"},
        {"C-stick right", "c_right"},
    };
    // The line break in front ties the key to the start of a line. Without it, "up" would also be
    // found in the line of "circle_up".
    const auto file_has = [&](const std::string& key, std::string_view value) {
        return saved_settings().find(fmt::format("\n{} = \"{}\"", key, value)) != std::string::npos;
    };
    click("Settings");
    for (const auto& [name, key] : rows) {
        INFO(name);
        click(name);
        // Every row gets the same key, so a binding must not be refused because another button has
        // that key already.
        press(Key::KeyP);
        CHECK(file_has(key, "KeyP"));
        // The second control of a name belongs to the controller. Rows without one, or with mere
        // text in its place, are done after the key. The order of the two tests matters, as find()
        // is dereferenced.
        if (!shows({name, "", 1}) || !find({name, "", 1})->is_control) continue;
        click({name, "", 1});
        press_stick();
        CHECK((file_has(key, "RightThumb") && value_of({name, "", 1}) == "Right stick"));
    }

    // Leaves two waits open, a key for A and a controller button for B. Each default button must
    // end the wait of its own grid alone, so B, which is number 1 counted from 0, is still waiting
    // after the first.
    click("A");
    click({"B", "", 1});
    click("Default controls");
    CHECK((load_settings().settings.keys == Keys{} && !app.ui.binding_key && app.ui.binding_button == 1));
    click("Default controller");
    CHECK((load_settings().settings.pad == PadButtons{} && !app.ui.binding_button));
}
