// The computer's own fonts: where they are, and their glyphs as pixels.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "base/types.h"

namespace platform {

/// The folder "Fonts" of WINDIR. Where that is not set, Windows has its usual folder and Linux has none.
std::optional<std::filesystem::path> windows_fonts_dir();

/// The sans-serif font that the system prefers for a language such as "ja", of those that have the character
/// if there are any. Always nothing on Windows.
std::optional<std::filesystem::path> system_font_for(const char* language, char32_t character);

/// A glyph in whole pixels, on the smallest raster that holds its outline.
struct GlyphPicture {
    f32 advance = 0;
    /// From the pen to the raster's left edge, and from the baseline up to its top edge.
    i32 left = 0, top = 0;
    u32 width = 0, height = 0;
    /// Rows from the top; 255 is fully inked.
    std::vector<u8> coverage;
};

/// The first face of a font file, at one size. Only one thread may use it, but each can open its own on the
/// same bytes.
class FontFace {
public:
    /// `file` must outlive the face. Nothing when it is no outline font.
    static std::optional<FontFace> open(std::span<const u8> file, f32 pixels_per_em);

    /// Unhinted; nothing when the face has no glyph for the character.
    std::optional<GlyphPicture> draw(char32_t character);

private:
    struct Handles;
    std::shared_ptr<Handles> handles;
    f32 pixels_per_unit = 0;
};

} // namespace platform
