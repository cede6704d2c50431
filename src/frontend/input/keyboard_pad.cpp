#include "frontend/input/keyboard_pad.h"

#include <algorithm>

#include "frontend/app.h"
#include "frontend/input/controls.h"

namespace frontend {

namespace {

f32 axis(bool positive, bool negative) {
    return static_cast<f32>(positive - negative);
}

} // namespace

bool key_is_bound(const Keys& keys, platform::Key key) {
    return std::ranges::any_of(key_rows, [&](auto row) { return keys.*row == key; });
}

void map_key_to_pad(KeyboardPad& pad, platform::Key key, bool pressed) {
    const Keys& keys = pad.key_bindings;
    for (const ButtonControl& control : button_controls) {
        if (keys.*control.key != key) continue;
        pad.buttons = pressed ? pad.buttons | control.bit : pad.buttons & ~control.bit;
        break;
    }

    const std::pair<platform::Key, bool&> directions[] = {
        {keys.circle_up, pad.circle.up},     {keys.circle_down, pad.circle.down},
        {keys.circle_left, pad.circle.left}, {keys.circle_right, pad.circle.right},
        {keys.c_up, pad.cstick.up},          {keys.c_down, pad.cstick.down},
        {keys.c_left, pad.cstick.left},      {keys.c_right, pad.cstick.right},
    };
    for (const auto& [bound, held] : directions)
        if (bound == key) held = pressed;
}

core::PadInput keyboard_input(const KeyboardPad& pad) {
    return {.buttons = pad.buttons,
            .circle_x = axis(pad.circle.right, pad.circle.left),
            .circle_y = axis(pad.circle.up, pad.circle.down),
            .cstick_x = axis(pad.cstick.right, pad.cstick.left),
            .cstick_y = axis(pad.cstick.up, pad.cstick.down),
            .tilt_x = pad.tilt_x,
            .tilt_y = pad.tilt_y,
            .touching = pad.touching,
            .touch_x = pad.touch_x,
            .touch_y = pad.touch_y};
}

core::PadInput player_input(const App& app) {
    return map_gamepad_to_pad(app.gamepads.connected(), app.gamepads.pad_bindings,
                              keyboard_input(app.held.keyboard_pad));
}

} // namespace frontend
