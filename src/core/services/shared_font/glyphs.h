// The glyphs of the shared font's stand-in: cells of 24 by 24 pixels with 16 shades.
#pragma once

#include <array>
#include <optional>
#include <vector>

#include "base/types.h"

namespace core {

inline constexpr u32 glyph_cell_size = 24;
inline constexpr u8 full_ink = 15;

struct GeneratedGlyph {
    /// Rows from the top.
    std::array<std::array<u8, glyph_cell_size>, glyph_cell_size> pixels{};
    char16_t code_point = 0;
    i8 left = 0;
    /// The width of the ink, and how far the pen moves.
    u8 glyph_width = 0;
    u8 char_width = 0;
};

struct GeneratedFont {
    /// In ascending order of their code points.
    std::vector<GeneratedGlyph> glyphs;
    u8 ascent = 0;
    u8 default_char_width = 0;
};

/// Latin and Japanese characters, each drawn from the first of the computer's fonts that has it. Uses all
/// cores. Nothing when no font has Latin letters.
std::optional<GeneratedFont> build_font_stand_in();

/// Printable ASCII from a built-in 8 by 8 bitmap.
GeneratedFont build_bitmap_font();

/// The buttons, faces and other signs that the console has from U+E000 on, in ascending order.
std::vector<GeneratedGlyph> draw_console_signs();

/// The stand-in, or else the bitmap font and a warning, with the console's signs.
GeneratedFont build_best_font();

/// The whole block, with its pointers set for the address `base`.
std::vector<u8> build_cfnt_image(u32 base, const GeneratedFont& font);

} // namespace core
