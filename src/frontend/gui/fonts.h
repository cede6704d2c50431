// The three faces of the menus. They are part of the program; what they lack comes from the computer's own
// Japanese, Korean and Chinese fonts.
#pragma once

#include <array>
#include <cmath>

#include "frontend/gui/theme.h"

namespace frontend::gui {

/// By `Face`. Letters are made when they are first shown, at any size.
using Fonts = std::array<ImFont*, 3>;

Fonts load_fonts(ImFontAtlas& atlas);

/// The toolkit sizes a font from its ascent to its descent, which in ours is this much of the em.
inline constexpr f32 font_height_per_em = 1.21f;

inline f32 font_height(f32 em) {
    return std::round(em * font_height_per_em);
}

} // namespace frontend::gui
