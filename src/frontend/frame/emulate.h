// One frame of the console, with the hooks around it and its sound.
#pragma once

#include "core/pad_input.h"

namespace frontend {

struct App;

/// A game must be running. If the title exits or faults in this frame, no game runs afterwards.
void emulate_frame(App& app, core::PadInput input);

} // namespace frontend
