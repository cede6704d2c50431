// One frame of the console, with the hooks around it and its sound.
#pragma once

#include "core/pad_input.h"

namespace frontend {

struct App;

/// A game must be running. When the title exits or faults in this frame, none is afterwards.
void emulate_frame(App& app, core::PadInput input);

} // namespace frontend
