// The keyboard as the console's controls.
#pragma once

#include "core/pad_input.h"
#include "frontend/input/held.h"

namespace frontend {

bool key_is_bound(const Keys& keys, platform::Key key);

/// A key drives the first button that it is bound to, and every stick direction.
void map_key_to_pad(KeyboardPad& pad, platform::Key key, bool pressed);

/// As the next frame is to find it.
KeyboardPad with_fresh_presses(KeyboardPad pad);

core::PadInput keyboard_input(const KeyboardPad& pad);

} // namespace frontend
