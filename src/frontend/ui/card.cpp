/*
 * Paints a message as two textured quads: a dark veil over the whole window and the text on top.
 * The text is broken into lines, drawn dot by dot into a small white picture, and enlarged by its
 * quad, whose colour tints it. paint_card works out the zoom and the column count that the other
 * steps rely on. Each frame brings both textures along and lists them to be freed, so nothing is
 * kept between calls but the font.
 */
#include "frontend/ui/card.h"

#include <algorithm>

#include "base/sat.h"
#include "base/text.h"
#include "core/services/shared_font/glyphs.h"

namespace frontend {

namespace {

using Color = std::array<u8, 4>;
using Lines = std::vector<std::u32string>;

// The plain texture is a single white dot, which lets the veil be drawn as a quad like the text.
constexpr u64 text_texture = 1, plain_texture = 2;
constexpr Color white{255, 255, 255, 255}, veil{5, 6, 14, 200}, ink{255, 246, 228, 255};

/// In the font's own dots.
constexpr u32 letter_size = 8, line_height = 14;
// Text beyond the last line is dropped without a mark.
constexpr size_t max_columns = 48, max_lines = 24;

Lines break_lines(std::string_view text, size_t columns) {
    Lines lines;
    for (const std::string_view paragraph : base::split_lines(text)) {
        std::u32string rest = base::to_code_points(paragraph);
        while (rest.size() > columns && lines.size() < max_lines) {
            // The search includes the position just past the line, so a word that fills it exactly
            // still fits. With 5 columns "hello big world" becomes "hello", "big" and "world".
            // Without a space the line is cut at the column limit: "abcdefgh" gives "abcde" and
            // "fgh".
            const size_t space = rest.rfind(' ', columns);
            lines.push_back(rest.substr(0, std::min(space, columns)));
            rest.erase(0, space == rest.npos ? columns : space + 1);
        }
        if (lines.size() < max_lines) lines.push_back(std::move(rest));
    }
    return lines;
}

// Writes only the lit dots, so the picture must already have its full size. The font is built at
// the first letter and kept. Its glyphs are larger than 8 by 8, and one pixel is read for each
// dot.
void draw_letter(display::OverlayTextureUpdate& picture, char32_t letter, size_t left, size_t top) {
    static const core::GeneratedFont font = core::build_bitmap_font();
    constexpr u32 dot_size = core::glyph_cell_size / letter_size;
    const core::GeneratedGlyph& glyph = font.glyphs[(letter >= ' ' && letter <= '~' ? letter : '?') - ' '];
    for (u32 y = 0; y < letter_size; ++y) {
        for (u32 x = 0; x < letter_size; ++x) {
            if (glyph.pixels[y * dot_size][x * dot_size] != 0)
                std::ranges::copy(white,
                                  &picture.rgba[((top + y) * picture.width + left + x) * white.size()]);
        }
    }
}

/// Each line centred.
display::OverlayTextureUpdate draw_text(const Lines& lines, size_t columns) {
    display::OverlayTextureUpdate picture{.id = text_texture,
                                          .width = static_cast<u32>(columns * letter_size),
                                          .height = static_cast<u32>(lines.size() * line_height),
                                          .filter = display::OverlayFilter::nearest};
    // The new bytes are zero, which leaves the background transparent.
    picture.rgba.resize(picture.width * picture.height * white.size());
    for (size_t row = 0; row < lines.size(); ++row) {
        // No line may be longer than columns, or the subtraction would wrap; break_lines sees to
        // that. In 46 columns a line of 11 letters starts 35 * 8 / 2 = 140 dots in.
        const size_t indent = (columns - lines[row].size()) * letter_size / 2;
        for (size_t column = 0; column < lines[row].size(); ++column)
            draw_letter(picture, lines[row][column], indent + column * letter_size, row * line_height);
    }
    return picture;
}

display::OverlayMesh centered_quad(platform::PixelSize size, platform::PixelSize window, u64 texture,
                                   Color color) {
    // Signed, so that text wider than the window is cut evenly on both sides: 144 in a window of
    // 100 gives -22. The whole-number division keeps the edges on whole pixels.
    const auto margin = [](u32 room, u32 needed) { return static_cast<f32>((i64{room} - needed) / 2); };
    const f32 left = margin(window.width, size.width), right = left + static_cast<f32>(size.width);
    const f32 top = margin(window.height, size.height), bottom = top + static_cast<f32>(size.height);
    return {.vertices = {{left, top, 0, 0, color},
                         {right, top, 1, 0, color},
                         {right, bottom, 1, 1, color},
                         {left, bottom, 0, 1, color}},
            .indices = {0, 1, 2, 0, 2, 3},
            .texture = texture,
            .clip = {0, 0, window.width, window.height}};
}

} // namespace

display::OverlayFrame paint_card(std::string_view text, platform::PixelSize window, f32 scale_factor) {
    constexpr u32 fewest_columns = 20;
    // Twice the scale factor, but no more than leaves room for 20 columns, and at least 1. A
    // window 400 wide at scale 1.5 wants 3 and gets 400 / 160 = 2.
    const u32 zoom = std::max(
        std::min(base::sat<u32>(2 * scale_factor), window.width / (fewest_columns * letter_size)), 1u);
    // The 2 columns taken off leave a margin of one letter at each side. In the example 400 / 16 =
    // 25 columns become 23.
    const size_t columns =
        std::clamp<size_t>(window.width / (zoom * letter_size), fewest_columns, max_columns) - 2;
    display::OverlayTextureUpdate letters = draw_text(break_lines(text, columns), columns);
    // Has to be read before letters is moved into the frame below.
    const platform::PixelSize text_size{letters.width * zoom, letters.height * zoom};

    return {.texture_updates =
                {std::move(letters),
                 {.id = plain_texture, .width = 1, .height = 1, .rgba = {white.begin(), white.end()}}},
            .meshes = {centered_quad(window, window, plain_texture, veil),
                       centered_quad(text_size, window, text_texture, ink)},
            .textures_to_free = {text_texture, plain_texture}};
}

} // namespace frontend
