// The faces of the menus. They are part of the program; what they lack comes from the computer's own
// Japanese, Korean and Chinese fonts.
#pragma once

#include <array>

#include "frontend/gui/theme.h"

namespace frontend::gui {

/// The fonts, indexed by `Face`. Letters are made when they are first shown, at any size.
using Fonts = std::array<ImFont*, 4>;

Fonts load_fonts(ImFontAtlas& atlas);

} // namespace frontend::gui
