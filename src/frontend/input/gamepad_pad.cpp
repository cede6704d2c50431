/*
 * Merges the state of all gamepads into an input that may already hold the keyboard's. For each
 * gamepad in turn, `map_gamepad_to_pad` adds the bound buttons and then lets deflected sticks
 * overwrite the positions so far. `holds_fast_forward` reads the same states separately, and uses
 * the bindings to find a button that is free.
 */
#include "frontend/input/gamepad_pad.h"

#include <algorithm>
#include <cmath>

#include "frontend/input/controls.h"

namespace frontend {

namespace {

using platform::GamepadButton;
using platform::GamepadState;
using platform::StickPosition;

/// The stick's direction and strength, as a point of the unit circle. The strength counts from the rim of the
/// dead zone, inside which there is none.
std::optional<StickPosition> deflection(StickPosition stick) {
    constexpr f32 dead_zone = 0.1f, live_zone = 0.9f;
    const f32 length = std::sqrt(stick.x * stick.x + stick.y * stick.y);
    if (length <= dead_zone) return std::nullopt;
    // A stick at (0.55, 0) gives (0.55 - 0.1) / 0.9 = 0.5. The cap keeps a corner such as (1, 1)
    // on the rim, at about (0.71, 0.71).
    const f32 strength = std::min((length - dead_zone) / live_zone, 1.0f);
    return StickPosition{stick.x / length * strength, stick.y / length * strength};
}

bool is_bound(const PadButtons& bindings, GamepadButton button) {
    return std::ranges::any_of(button_controls,
                               [&](const auto& control) { return bindings.*control.pad == button; });
}

} // namespace

core::PadInput map_gamepad_to_pad(std::span<const GamepadState> gamepads, const PadButtons& bindings,
                                  core::PadInput input) {
    for (const GamepadState& gamepad : gamepads) {
        for (const ButtonControl& control : button_controls)
            if (gamepad.holds(bindings.*control.pad)) input.buttons |= control.bit;
        if (const auto left = deflection(gamepad.left_stick)) {
            input.circle_x = left->x;
            input.circle_y = left->y;
            // Comes after the buttons, so it also clears directions from the keyboard and earlier
            // gamepads; a later gamepad can still add its own.
            input.buttons &= ~core::button::directional_pad;
        }
        if (const auto right = deflection(gamepad.right_stick)) {
            input.cstick_x = right->x;
            input.cstick_y = right->y;
        }
    }
    return input;
}

bool holds_fast_forward(std::span<const GamepadState> gamepads, const PadButtons& bindings) {
    for (const GamepadButton button : {GamepadButton::RightTrigger2, GamepadButton::RightThumb}) {
        if (is_bound(bindings, button)) continue;
        // The first free button decides alone; with both bound there is no fast-forward.
        return std::ranges::any_of(gamepads,
                                   [&](const GamepadState& gamepad) { return gamepad.holds(button); });
    }
    return false;
}

} // namespace frontend
