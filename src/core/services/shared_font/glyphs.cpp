/*
 * Draws a replacement font from the computer's own fonts into fixed cells. A sorted list of wanted
 * characters goes through the candidate fonts in turn: each font draws what it can, and only what
 * is still missing is asked of the next. Rasterizing runs in batches on a work pool, and the
 * batches are joined in their order, so one font's glyphs stay sorted; the binary search that
 * removes drawn characters from the list relies on that. build_best_font falls back to a bitmap
 * font and adds the console's signs at their sorted place.
 */
#include "core/services/shared_font/glyphs.h"

#include <algorithm>
#include <cmath>

#include "base/file_map.h"
#include "base/log/log.h"
#include "base/sat.h"
#include "base/text.h"
#include "base/work_pool.h"
#include "core/services/shared_font/japanese_characters.h"
#include "platform/fonts.h"

namespace core {

namespace {

constexpr base::Log logger{"morvek_core::services::shared_font"};

constexpr f32 pixels_per_em = 22;
constexpr u8 baseline_row = 20;
/// This letter's width is that of every full-width character.
constexpr char16_t hiragana_a = 0x3042;

std::u16string wanted_code_points() {
    constexpr std::pair<char16_t, char16_t> ranges[] = {{0x0020, 0x007E}, {0x00A0, 0x017F}, {0x2010, 0x2027},
                                                        {0x2030, 0x203B}, {0x20AC, 0x20AC}, {0x2122, 0x2122},
                                                        {0x2190, 0x2199}, {0x2460, 0x2473}, {0x3000, 0x30FF},
                                                        {0xFF01, 0xFF9F}, {0xFFE0, 0xFFE6}};
    std::u16string wanted(japanese_characters);
    for (const auto& [first, last] : ranges)
        for (char16_t code_point = first; code_point <= last; ++code_point) wanted += code_point;
    // std::unique drops only equal neighbours, so the sort has to come first.
    std::ranges::sort(wanted);
    wanted.erase(std::unique(wanted.begin(), wanted.end()), wanted.end());
    return wanted;
}

/// Ink above, below or to the right of the cell is cut off.
GeneratedGlyph fit_into_cell(char16_t code_point, const platform::GlyphPicture& picture) {
    GeneratedGlyph glyph{.code_point = code_point,
                         .left = base::sat<i8>(picture.left),
                         .glyph_width = static_cast<u8>(std::min(picture.width, glyph_cell_size)),
                         .char_width = base::sat<u8>(std::round(picture.advance))};
    for (u32 y = 0; y < picture.height; ++y) {
        // The picture's top counts upwards from the baseline: with a top of 18, its first row
        // lands in cell row 20 - 18 = 2. The signed type lets rows above the cell come out
        // negative, to be skipped.
        const i64 row = i64{baseline_row} - picture.top + y;
        if (row < 0 || row >= glyph_cell_size) continue;
        // Coverage of 0 to 255 becomes a shade of 0 to 15, and adding 127 rounds to the nearest:
        // 128 gives (1920 + 127) / 255 = 8.
        for (u32 x = 0; x < glyph.glyph_width; ++x)
            glyph.pixels[row][x] =
                static_cast<u8>((picture.coverage[y * picture.width + x] * full_ink + 127) / 255);
    }
    return glyph;
}

std::vector<GeneratedGlyph> rasterize_glyphs(std::span<const u8> font_file, std::u16string_view code_points) {
    constexpr size_t batch_size = 512;
    // Rounded up, so that 1000 characters make two batches, the second with 488.
    std::vector<std::vector<GeneratedGlyph>> batches(align_up(code_points.size(), batch_size) / batch_size);
    // Each batch opens its own face and fills only its own vector, so the workers need no lock.
    base::WorkPool::shared().parallel_for(batches.size(), [&](size_t batch) {
        auto face = platform::FontFace::open(font_file, pixels_per_em);
        if (!face) return;
        for (const char16_t code_point : code_points.substr(batch * batch_size, batch_size))
            if (const auto picture = face->draw(code_point))
                batches[batch].push_back(fit_into_cell(code_point, *picture));
    });

    std::vector<GeneratedGlyph> glyphs;
    for (const auto& batch : batches) glyphs.insert(glyphs.end(), batch.begin(), batch.end());
    return glyphs;
}

std::vector<std::filesystem::path> candidate_fonts() {
    if (const auto folder = platform::windows_fonts_dir())
        return {*folder / "YuGothM.ttc", *folder / "meiryo.ttc", *folder / "msgothic.ttc",
                *folder / "segoeui.ttf", *folder / "arial.ttf"};
    std::vector<std::filesystem::path> fonts;
    for (const auto& [language, character] : {std::pair{"ja", U'\u3042'}, std::pair{"fr", U'\u00E9'}})
        if (const auto font = platform::system_font_for(language, character)) fonts.push_back(*font);
    return fonts;
}

} // namespace

std::optional<GeneratedFont> build_font_stand_in() {
    std::vector<GeneratedGlyph> glyphs;
    std::u16string missing = wanted_code_points();
    for (const auto& path : candidate_fonts()) {
        const auto file = base::FileMap::open(path);
        const auto drawn = file ? rasterize_glyphs(file->bytes(), missing) : std::vector<GeneratedGlyph>{};
        if (drawn.empty()) continue;
        logger.info("the shared font's stand-in draws {} characters from {}", drawn.size(),
                    base::path_to_text(path));
        std::erase_if(missing, [&](char16_t code_point) {
            return std::ranges::binary_search(drawn, code_point, {}, &GeneratedGlyph::code_point);
        });
        glyphs.insert(glyphs.end(), drawn.begin(), drawn.end());
    }
    // The letter A stands for all Latin letters here: without it the result is dropped, whatever
    // else was drawn.
    if (missing.find(u'A') != missing.npos) return std::nullopt;

    // Glyphs were appended font after font, so the whole list has to be sorted again.
    std::ranges::sort(glyphs, {}, &GeneratedGlyph::code_point);
    const auto sample = std::ranges::find(glyphs, hiragana_a, &GeneratedGlyph::code_point);
    const u8 full_width = sample != glyphs.end() ? sample->char_width : base::sat<u8>(pixels_per_em);
    return GeneratedFont{std::move(glyphs), baseline_row, full_width};
}

GeneratedFont build_best_font() {
    auto drawn = build_font_stand_in();
    if (!drawn)
        logger.warn(
            "this computer has no font for the shared font's stand-in; titles get small ASCII letters only");
    GeneratedFont font = drawn ? std::move(*drawn) : build_bitmap_font();
    const auto signs = draw_console_signs();
    // The signs go in as one run behind the last glyph that does not exceed them. This needs at
    // least one sign, and no glyph of the font between the first sign and the last.
    const auto after =
        std::ranges::upper_bound(font.glyphs, signs.back().code_point, {}, &GeneratedGlyph::code_point);
    font.glyphs.insert(after, signs.begin(), signs.end());
    return font;
}

} // namespace core
