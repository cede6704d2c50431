// Gamepads as the console's controls. All that are connected play together, and with the keyboard.
#pragma once

#include "core/pad_input.h"
#include "frontend/settings/bindings.h"
#include "platform/gamepads.h"

namespace frontend {

struct Gamepads {
    /// Nothing without a window, and where the system has no gamepad support.
    std::optional<platform::GamepadHub> hub;
    PadButtons pad_bindings;

    std::span<const platform::GamepadState> connected() const {
        return hub ? hub->states() : std::span<const platform::GamepadState>{};
    }
};

/// Adds the gamepads' buttons to the input. A stick at rest changes nothing; otherwise the last gamepad's
/// stick counts, and a left stick lets go of the directional pad.
core::PadInput map_gamepad_to_pad(std::span<const platform::GamepadState> gamepads,
                                  const PadButtons& bindings, core::PadInput input);

/// The fast-forward button is the right lower trigger or else the right stick's, whichever is not bound.
bool holds_fast_forward(std::span<const platform::GamepadState> gamepads, const PadButtons& bindings);

} // namespace frontend
