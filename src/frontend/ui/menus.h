// Everything that the player sees besides the game: which windows there are, when each shows, and in what
// order. Each has its file in windows/.
#pragma once

#include "frontend/ui/frame.h"

namespace frontend {

/// Called within a frame of the GUI.
void show_menus(UiFrame& frame);

} // namespace frontend
