// What is drawn over the screens. So far that is one card, which says why the game stands still and how to go
// on.
#pragma once

#include "display/screen_types.h"
#include "frontend/ui/frame.h"
#include "platform/window.h"

namespace frontend {

display::OverlayFrame show_menus(UiFrame& frame, const platform::Window& window);

} // namespace frontend
