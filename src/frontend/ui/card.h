// A few lines of text in the middle of the window, over dimmed screens. The letters are built in, so it needs
// nothing of the computer.
#pragma once

#include "display/screen_types.h"
#include "platform/window.h"

namespace frontend {

/// Long lines are broken; a character outside ASCII shows as "?".
display::OverlayFrame paint_card(std::string_view text, platform::PixelSize window, f32 scale_factor);

} // namespace frontend
