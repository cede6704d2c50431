// The grids of bindings in the settings. A click only marks the row that waits; the next key or button is
// stored by whoever receives it (`input/keys.cpp`, `input/gamepad_events.cpp`).
#pragma once

#include "frontend/settings/bindings.h"
#include "frontend/ui/state.h"

namespace frontend {

void key_binding_grid(const Keys& keys, UiState& ui);
void button_binding_grid(const PadButtons& pad, UiState& ui);

} // namespace frontend
