#include "frontend/input/keyboard_pad.h"

#include <algorithm>

#include "frontend/input/controls.h"

namespace frontend {

namespace {

f32 axis(bool positive, bool negative) {
    return static_cast<f32>(positive - negative);
}

StickKeys either(StickKeys a, StickKeys b) {
    return {a.up || b.up, a.down || b.down, a.left || b.left, a.right || b.right};
}

/// `pad` is what is held, or what is fresh.
void set_key(auto& pad, const Keys& keys, platform::Key key, bool pressed) {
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

} // namespace

bool key_is_bound(const Keys& keys, platform::Key key) {
    return std::ranges::any_of(key_rows, [&](auto row) { return keys.*row == key; });
}

void map_key_to_pad(KeyboardPad& pad, platform::Key key, bool pressed) {
    set_key(pad, pad.key_bindings, key, pressed);
    if (pressed) set_key(pad.fresh, pad.key_bindings, key, true);
}

KeyboardPad with_fresh_presses(KeyboardPad pad) {
    pad.buttons |= pad.fresh.buttons;
    pad.circle = either(pad.circle, pad.fresh.circle);
    pad.cstick = either(pad.cstick, pad.fresh.cstick);
    if (pad.fresh.touched && !pad.touching) {
        pad.touching = true;
        pad.touch_x = pad.fresh.touch_x;
        pad.touch_y = pad.fresh.touch_y;
    }
    return pad;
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

} // namespace frontend
