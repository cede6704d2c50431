/*
 * Drives keys, mouse and gamepads through the same entry points as the real window and checks the
 * PadInput that the title gets. Window events change the held state, keyboard_input turns that
 * into a PadInput, and map_gamepad_to_pad adds the gamepads to it. Once a frame,
 * with_lasting_presses stretches short presses before the title sees them, so it keeps state from
 * frame to frame and has to be called in each one. Tests that need a running title boot one
 * through Playing and read either its recorded hook calls or the input in its hid.
 */
#include <doctest/doctest.h>

#include "frontend/input/gamepad_pad.h"
#include "frontend/input/keyboard_pad.h"
#include "frontend/input/pointer.h"
#include "frontend/start/windowed.h"
#include "support/playing.h"
#include "support/virtual_gamepad.h"

#include "core/system.h"

using namespace display;
using namespace core;
using namespace frontend;
using namespace platform;

namespace {

/// "+KeyX" is a press, "*KeyX" its repeat and "-KeyX" the release; other words set the scene.
void act(Playing& playing, std::string_view word) {
    App& app = playing.app;
    if (word == "no-game") return app.game.reset();
    if (word == "blur") return on_window_event(app, FocusLost{});
    if (word == "settings") return void(app.ui.settings_open = true);
    // This has to come before the test for "capture", which would match it too and look for a
    // number in "-pad".
    if (word == "capture-pad") return void(app.ui.binding_button = 0);
    if (word.starts_with("capture"))
        return void(app.ui.binding_key = base::parse_integer<size_t>(word.substr(7)));
    // The bindings in the settings and those of the held pad are separate, so both are set, as if
    // the change had been applied already.
    if (word.starts_with("a=")) {
        app.settings.keys.a = app.held.keyboard_pad.key_bindings.a = key_named(word.substr(2)).value();
        return;
    }
    // A repeat counts as pressed and carries the repeat flag as well; only "-" makes a release.
    on_window_event(app, KeyEvent{key_named(word.substr(1)).value(), word[0] != '-', word[0] == '*'});
}

/// Lists all that is not as at the start.
std::string outcome(Playing& playing) {
    const App& app = playing.app;
    const PadInput input = keyboard_input(app.held.keyboard_pad);
    const std::string calls = playing.hooks.take_calls();
    // The words come out in the order of this table and not in that of the events, so the expected
    // strings below must follow it. Hook calls stand last.
    const std::pair<bool, std::string> facts[] = {
        {input.buttons != 0, fmt::format("buttons={:X}", input.buttons)},
        {input.circle_x || input.circle_y, fmt::format("circle={},{}", input.circle_x, input.circle_y)},
        {input.cstick_x || input.cstick_y, fmt::format("cstick={},{}", input.cstick_x, input.cstick_y)},
        {app.ui.menu_open, "menu"},
        {app.chat.chat_open, "chat"},
        {app.pacing.paused, "paused"},
        {app.held.turbo_key, "fast"},
        {*app.held.blowing, "blowing"},
        {app.ui.binding_key || app.ui.binding_button, "capturing"},
        {app.effective_settings.layout != Layout::stacked,
         std::string(word_of(app.effective_settings.layout))},
        {!calls.empty(), calls},
    };
    std::vector<std::string> words;
    for (const auto& [holds, word] : facts)
        if (holds) words.push_back(word);
    return fmt::to_string(fmt::join(words, " "));
}

} // namespace

// Opening the menu or the chat, losing focus and binding a key let go of what was held: "+KeyX
// capture1 +F1" ends with no button, and F1 does not pause, as it became the binding. A release
// still gets through while the settings are open, or X would stay down in the row that ends with
// "buttons=2".
TEST_CASE("each key goes to its one owner") {
    // X gives bit 1, and Enter and Digit2 give 8 and 8000 between them, hence 8009. T and G pull
    // the C-stick up and down and cancel out, so only F's -1 is left. Bound to a, the keys Tab, M,
    // Space and F7 give up their own work, F1 still pauses as well, and Escape remains the menu's.
    // A repeat can press a button again after the menu closes, but it does not start fast forward
    // or blowing.
    const std::pair<std::string, std::string> rows[] = {
        {"+KeyX +Enter +Digit2", "buttons=8009"},
        {"+KeyX +KeyZ -KeyX", "buttons=2"},
        {"+KeyI +KeyL +KeyF +KeyT +KeyG", "circle=1,1 cstick=-1,0"},
        {"a=KeyZ +KeyZ", "buttons=1"},
        {"a=KeyI +KeyI", "buttons=1 circle=0,1"},
        {"no-game +KeyX +Escape +Tab +F7 +KeyM +F2", ""},
        {"+KeyX +Tab +KeyM blur", ""},

        {"+KeyX +Escape *Escape +KeyZ +F3 +KeyM", "menu"},
        {"+Escape +Escape *KeyX", "buttons=1"},
        {"a=Escape +Escape +Escape *Escape", ""},
        {"+KeyX +KeyZ settings -KeyX +KeyS", "buttons=2"},

        {"+F1 *F1 -F1 +KeyX", "buttons=1 paused"},
        {"+F1 +F1", ""},
        {"no-game +F1", "paused"},
        {"a=F1 +F1", "buttons=1 paused"},
        {"+Tab", "fast"},
        {"+Tab -Tab *Tab", ""},
        {"a=Tab +Tab", "buttons=1"},
        {"+KeyM", "blowing"},
        {"+KeyM -KeyM *KeyM", ""},
        {"a=KeyM +KeyM", "buttons=1"},

        {"+F9 *F9", "side_by_side"},
        {"+F9 +F9 +F10", "large_top"},
        {"+F9 +F9 +F9 +F10", "bottom_only"},
        {"+F9 +F9 +F9 +F9 +F10", "top_only"},
        {"+F9 +F9 +F9 +F9 +F9 +F10", ""},

        {"+F2 +F3 *F3 -F3 +F4 +Space +F6 +F12", "f2 f3 f4 f4 f6 f12"},
        {"a=Space +Space +F4", "buttons=1 f4"},

        {"+KeyX +Tab +KeyM +F7 *F7 +KeyZ +F1 +F9 *Escape", "chat"},
        {"+F7 +F7 +KeyX", "buttons=1"},
        {"+F7 +Escape", ""},
        {"a=F7 +F7", "buttons=1"},

        {"capture0 *Escape +KeyX", "buttons=1"},
        {"capture0 capture-pad +Escape", "capturing"},
        {"capture-pad +KeyX", "buttons=1 capturing"},
        {"+KeyX capture1 +F1", ""},
        {"capture12 *KeyP +KeyP +KeyI", "circle=0,1"},
        {"capture21 +KeyP +KeyP", "cstick=1,0"},
        {"capture22 +KeyP +KeyP", ""},
    };
    // Each row gets a new Playing, since bindings, layout and open windows would otherwise carry
    // over to the next.
    for (const auto& row : rows) {
        INFO(row.first);
        Playing playing;
        playing.boot("hello");
        for (const std::string& word : base::split_words(row.first)) act(playing, word);
        CHECK(outcome(playing) == row.second);
    }
}

TEST_CASE("gamepads add their buttons, and the last stick that is moved counts") {
    const PadButtons bindings;
    const PadInput keys{.buttons = button::b | button::up, .circle_x = -1, .cstick_y = 1};
    // These sticks are slightly off centre, within the dead zone, so they must not override the
    // keys' circle_x and cstick_y.
    const GamepadState resting{GamepadState::bit_of(GamepadButton::East), {0.05f, 0.05f}, {0.1f, 0}};
    const GamepadState half{GamepadState::bit_of(GamepadButton::DPadLeft), {0.55f, 0}};
    const GamepadState corner{GamepadState::bit_of(GamepadButton::LeftTrigger2), {1, 1}, {0, -1}};
    const auto merged = [&](std::vector<GamepadState> gamepads) {
        return map_gamepad_to_pad(gamepads, bindings, keys);
    };

    CHECK(merged({resting}) == PadInput{button::a | button::b | button::up, -1, 0, 0, 1});
    // The dead zone of 0.1 is cut off and the rest stretched to the full range: (0.55 - 0.1) / 0.9
    // = 0.5.
    CHECK(merged({half}).circle_x == doctest::Approx(0.5));
    // The corner is longer than 1 and is brought back to the unit circle, 0.7071 on each axis. It
    // replaces half's stick because it comes later, while resting comes last and does not count as
    // moved. Neither the keys' up nor half's DPadLeft is in the result.
    CHECK(merged({half, corner, resting}) ==
          PadInput{button::a | button::b | button::zl, 0.70710677f, 0.70710677f, 0, -1});

    // The button is on the second gamepad, so the first one being idle must not decide the matter.
    const GamepadState thumb[] = {{}, {GamepadState::bit_of(GamepadButton::RightThumb)}};
    CHECK(holds_fast_forward(thumb, {}));
    CHECK_FALSE(holds_fast_forward(thumb, {.zr = GamepadButton::Z}));
    // A button that is bound to the pad belongs to the title and no longer fast forwards.
    CHECK_FALSE(holds_fast_forward(thumb, {.a = GamepadButton::RightThumb}));
}

TEST_CASE_FIXTURE(Playing, "the left button touches the bottom screen wherever that is drawn") {
    open_window({800, 960});
    boot("hello");
    const auto move_to = [&](f32 x, f32 y) { on_window_event(app, CursorMoved{x, y}); };
    // The screens are drawn at twice their size, so the bottom one spans 80 to 720 across and 480
    // to 960 down. Its right edge is exclusive: 720 is outside, and 719 gives (719 - 80) / 2 = 319
    // when rounded down.
    move_to(80, 480);
    on_window_event(app, MouseButtonEvent{MouseButton::left, true});
    move_to(720, 959);
    CHECK_FALSE(app.held.keyboard_pad.touching);
    // The button is still held, so coming back onto the screen touches again without a new press.
    move_to(719, 959);
    CHECK(keyboard_input(app.held.keyboard_pad) == PadInput{.touching = 1, .touch_x = 319, .touch_y = 239});
    CHECK(hooks.take_calls() == "hover(0,0) touch(0,0) outside touch(319,239)");

    // Each eye now has a half 400 wide, where the screens fit at their own size. The bottom one
    // starts at 40 across and 480 down in the left half and at 440 in the right, so both points
    // mean (10,20).
    app.effective_settings.stereo = Stereo::side_by_side;
    move_to(50, 500);
    move_to(450, 500);
    // Losing focus lets go of the button, but the cursor is still over the screen, hence the
    // hover.
    on_window_event(app, FocusLost{});
    CHECK(hooks.take_calls() == "touch(10,20) touch(10,20) hover(10,20)");

    app.effective_settings.layout = Layout::top_only;
    on_window_event(app, MouseButtonEvent{MouseButton::left, true});
    CHECK_FALSE(app.held.keyboard_pad.touching);
    CHECK(hooks.take_calls() == "");
    // On a screen turned on its side, 240 wide and 320 high, this corner belongs to the last row.
    // It has to come out as 239, not as 240, which is off the screen.
    CHECK(touch_point_at({0, 0}, {0, 0, 240, 320}, Orientation::east).y == 239);
}

TEST_CASE_FIXTURE(Playing, "a press and its release between two frames last for three frames") {
    open_window({400, 480});
    boot("marks");
    app.gamepads.hub = *GamepadHub::start();
    VirtualGamepad gamepad("Test pad");
    run_frames(1);
    // The press and the release both arrive before the next frame runs. The cursor moves from 50
    // to 90 in between, yet the touch has to stay where it was pressed, at 50 - 40 = 10.
    for (const bool pressed : {true, false}) {
        gamepad.set(VirtualGamepad::south, pressed);
        on_window_event(app, KeyEvent{Key::KeyX, pressed});
        on_window_event(app, KeyEvent{Key::KeyJ, pressed});
        on_window_event(app, CursorMoved{pressed ? 50.0f : 90.0f, 260});
        on_window_event(app, MouseButtonEvent{MouseButton::left, pressed});
    }
    for (int frame = 0; frame < 3; ++frame) {
        run_frames(1);
        CHECK(system().hid.input ==
              PadInput{.buttons = 3, .circle_x = -1, .touching = 1, .touch_x = 10, .touch_y = 20});
    }
    run_frames(1);
    // After three frames the buttons, the stick and the touch end together, and the point follows
    // the cursor to 90 - 40 = 50.
    CHECK(system().hid.input == PadInput{.touch_x = 50, .touch_y = 20});
}

TEST_CASE("a title sees every short press, however rarely it looks, and never two as one") {
    struct Row {
        int pause, frames_in_a_look;
    };
    for (const auto& [pause, frames_in_a_look] : {Row{6, 3}, Row{7, 3}, Row{4, 2}, Row{2, 1}, Row{1, 1}}) {
        INFO(fmt::format("{} frames between taps, a look every {} frames", pause, frames_in_a_look));
        LastingPresses presses;
        int seen = 0;
        bool was_down = false;
        // Fifty taps of one frame each, then three frames more so that a last tap shown late or
        // long is still counted.
        for (int frame = 0; frame < 50 * (1 + pause) + 3; ++frame) {
            // The second condition keeps the extra frames free of taps: with a pause of 1, frame
            // 100 would otherwise begin a fifty-first.
            const bool tapped = frame % (1 + pause) == 0 && frame < 50 * (1 + pause);
            const PadInput shown = with_lasting_presses(presses, {.buttons = tapped ? button::a : 0});
            // The presses are advanced on every frame, before this line; only the look at the
            // result is skipped.
            if (frame % frames_in_a_look != 0) continue;
            const bool is_down = shown.buttons == button::a;
            // Counting the changes from up to down catches both faults: a tap that fell between
            // two looks, and two taps that ran into one.
            seen += is_down && !was_down;
            was_down = is_down;
        }
        CHECK(seen == 50);
    }
}

TEST_CASE("a short press lasts beside the others, but not against the other side of the directional pad") {
    LastingPresses presses;
    const auto shown = [&](u32 buttons) {
        return with_lasting_presses(presses, {.buttons = buttons}).buttons;
    };
    CHECK(shown(button::left | button::x) == (button::left | button::x));
    CHECK(shown(button::up) == (button::left | button::up | button::x));
    // Left would have one frame to go, but right is now held and ends it at once. X is not opposed
    // and gets its third frame.
    CHECK(shown(button::right) == (button::right | button::up | button::x));
    CHECK(shown(button::right) == (button::right | button::up));
    // Right was held for two frames, so it lasts for one more after the release.
    CHECK(shown(0) == button::right);
    CHECK(shown(0) == 0);
}

TEST_CASE("while the hooks hold the title still, presses wait for its next frame") {
    struct Row {
        std::string before, meanwhile;
        std::vector<u32> shown;
    };
    constexpr u32 corner = button::down | button::right;
    // After the hold, a press that began during it gets its full three frames, and one that was
    // already shown for a frame gets the other two. A release and new press during the hold first
    // show one frame without the button, or the title would take them for one long press. Of
    // opposite directions the later one wins, so up, left, down and right leave down and right.
    for (const auto& [before, meanwhile, shown] : {
             Row{"", "+KeyX -KeyX", {1, 1, 1, 0, 0}},
             Row{"", "+KeyX", {1, 1, 1, 1, 1}},
             Row{"+KeyX", "-KeyX", {1, 1, 0, 0, 0}},
             Row{"+KeyX", "+KeyZ -KeyZ", {3, 3, 3, 1, 1}},
             Row{"+KeyX", "-KeyX +KeyX -KeyX", {0, 1, 1, 1, 0}},
             Row{"+ArrowUp -ArrowUp",
                 "+ArrowLeft -ArrowLeft +ArrowDown -ArrowDown +ArrowRight -ArrowRight",
                 {corner, corner, corner, 0, 0}},
         }) {
        INFO(before, " before, ", meanwhile, " meanwhile");
        Playing playing;
        playing.boot("marks");
        const auto act_in_frames = [&](std::string_view words) {
            for (const std::string& word : base::split_words(words)) {
                act(playing, word);
                playing.run_frames(1);
            }
        };
        act_in_frames(before);
        playing.hooks.holding.emplace();
        act_in_frames(meanwhile);
        // Frames go on while the title is held, here for as long as a short press lasts, so a
        // press that counted these frames would be gone by the end.
        playing.run_frames(3);
        // The hooks are given the keys as they are now, not the presses that wait for the title.
        CHECK(playing.hooks.overlaid == keyboard_input(playing.app.held.keyboard_pad));

        playing.hooks.holding.reset();
        std::vector<u32> seen;
        while (seen.size() < shown.size()) {
            playing.run_frames(1);
            seen.push_back(playing.system().hid.input.buttons);
        }
        CHECK(seen == shown);
    }
}

TEST_CASE("a drag tilts by a hundredth of a radian for each point, up to a quarter turn") {
    HeldInput held{.cursor = {310, 10}, .tilt_drag = true, .drag_origin = {10, 10}};
    // The drag of 300 points would be 3 radians and stops at a quarter turn, about 1.5708.
    update_tilt(held, 1);
    CHECK(held.keyboard_pad.tilt_x == 1.5707964f);
    held.cursor = {10, -290};
    // With a scale of 2 the 300 pixels are 150 points, so the tilt is -1.5, within the limit. The
    // sideways tilt of the last update must be gone.
    update_tilt(held, 2);
    CHECK(keyboard_input(held.keyboard_pad) == PadInput{.tilt_y = -1.5f});
    held.cursor = held.drag_origin;
    update_tilt(held, 1);
    CHECK(keyboard_input(held.keyboard_pad) == PadInput{});
}
