// Turns held keys into the console's controls, and adds those of the mouse and the gamepads.
#pragma once

#include "core/pad_input.h"
#include "frontend/input/held.h"

namespace frontend {

struct App;

bool key_is_bound(const Keys& keys, platform::Key key);

/// A key drives the first button that it is bound to, and every stick direction.
void map_key_to_pad(KeyboardPad& pad, platform::Key key, bool pressed);

core::PadInput keyboard_input(const KeyboardPad& pad);

/// What is held on the keyboard, the mouse and the gamepads.
core::PadInput player_input(const App& app);

} // namespace frontend
