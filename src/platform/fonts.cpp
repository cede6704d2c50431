/*
 * Finds font files and draws single glyphs as grey coverage. Fontconfig chooses the file on Linux,
 * and FreeType reads a face from bytes that the caller keeps. Glyphs are loaded in the font's own
 * units and scaled here by one factor, fixed when the face is opened; the outline is then moved
 * into a raster just large enough for it.
 */
#include "platform/fonts.h"

#include <cmath>

#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_OUTLINE_H
#include FT_BBOX_H

#ifndef _WIN32
#include <fontconfig/fontconfig.h>
#endif

#include "base/environment.h"
#include "base/sat.h"
#include "base/text.h"

namespace platform {
namespace {

/// A larger glyph comes from a damaged font, and stays empty.
constexpr u32 max_side = 1024;
/// FreeType rasterises outlines given in 64ths of a pixel.
constexpr f32 steps_per_pixel = 64;

// Changes the outline's points in place, so the glyph must be loaded again before it can be drawn
// again.
GlyphPicture rasterise(FT_Library library, FT_Outline& outline, f32 scale) {
    FT_BBox box{};
    // A space has no points; it gives an empty picture, not a failure.
    if (outline.n_points == 0 || FT_Outline_Get_BBox(&outline, &box) != 0) return {};
    const auto in_pixels = [&](FT_Pos units) { return static_cast<f32>(units) * scale; };
    // Rounded outwards to whole pixels, so that no edge is cut off. At 16 pixels for 2048 units, a
    // box from 100 to 1000 covers 0.78 to 7.81, which gives left 0, right 8 and width 8.
    const f32 left = std::floor(in_pixels(box.xMin)), right = std::ceil(in_pixels(box.xMax));
    const f32 bottom = std::floor(in_pixels(box.yMin)), top = std::ceil(in_pixels(box.yMax));

    GlyphPicture picture{.left = base::sat<i32>(left),
                         .top = base::sat<i32>(top),
                         .width = base::sat<u32>(right - left),
                         .height = base::sat<u32>(top - bottom)};
    // Tested before the memory is taken, so a damaged outline cannot ask for a huge raster.
    if (picture.width > max_side || picture.height > max_side) return {};
    picture.coverage.resize(size_t{picture.width} * picture.height);

    // Moves the box's lower left corner to the raster's origin. In the example above, x = 100
    // becomes 0.78125 pixels, or 50 steps.
    for (FT_Vector& point : std::span(outline.points, outline.n_points))
        point = {std::lround((in_pixels(point.x) - left) * steps_per_pixel),
                 std::lround((in_pixels(point.y) - bottom) * steps_per_pixel)};
    // FreeType draws into our own buffer. The positive pitch puts the top row first, although the
    // outline's y axis points up.
    const FT_Bitmap target{.rows = picture.height,
                           .width = picture.width,
                           .pitch = static_cast<int>(picture.width),
                           .buffer = picture.coverage.data(),
                           .num_grays = 256,
                           .pixel_mode = FT_PIXEL_MODE_GRAY};
    FT_Outline_Get_Bitmap(library, &outline, &target);
    return picture;
}

} // namespace

std::optional<std::filesystem::path> windows_fonts_dir() {
    const auto windows = base::environment_variable("WINDIR");
    // A WINDIR that is set counts on Linux too; only without it does the system decide.
    if (!windows && !base::on_windows) return std::nullopt;
    return base::text_to_path(windows.value_or("C:\\Windows")) / "Fonts";
}

#ifdef _WIN32

std::optional<std::filesystem::path> system_font_for(const char*, char32_t) {
    return std::nullopt;
}

#else

std::optional<std::filesystem::path> system_font_for(const char* language, char32_t character) {
    using Config = std::unique_ptr<FcConfig, decltype(&FcConfigDestroy)>;
    using Pattern = std::unique_ptr<FcPattern, decltype(&FcPatternDestroy)>;
    using Characters = std::unique_ptr<FcCharSet, decltype(&FcCharSetDestroy)>;
    const Config config(FcInitLoadConfigAndFonts(), FcConfigDestroy);
    const Pattern wanted(FcPatternBuild(nullptr, FC_FAMILY, FcTypeString, "sans-serif", FC_LANG, FcTypeString,
                                        language, FC_OUTLINE, FcTypeBool, FcTrue, nullptr),
                         FcPatternDestroy);
    const Characters characters(FcCharSetCreate(), FcCharSetDestroy);
    if (!config || !wanted || !characters) return std::nullopt;
    FcCharSetAddChar(characters.get(), character);
    FcPatternAddCharSet(wanted.get(), FC_CHARSET, characters.get());
    // Fontconfig expects the user's rules and then its defaults to be filled in before it matches;
    // without them the choice would ignore the desktop's settings.
    FcConfigSubstitute(config.get(), wanted.get(), FcMatchPattern);
    FcDefaultSubstitute(wanted.get());

    FcResult result{};
    const Pattern found(FcFontMatch(config.get(), wanted.get(), &result), FcPatternDestroy);
    FcChar8* file = nullptr;
    if (!found || FcPatternGetString(found.get(), FC_FILE, 0, &file) != FcResultMatch) return std::nullopt;
    // The path is built while `found` still lives, because the string belongs to that pattern.
    return reinterpret_cast<const char*>(file);
}

#endif

struct FontFace::Handles {
    FT_Library library = nullptr;
    /// Freed with the library.
    FT_Face face = nullptr;

    ~Handles() { FT_Done_FreeType(library); }
};

std::optional<FontFace> FontFace::open(std::span<const u8> file, f32 pixels_per_em) {
    FontFace font;
    font.handles = std::make_shared<Handles>();
    // References into the handles: FreeType writes straight into them, and when a step below
    // fails, the destructor frees what was already made.
    auto& [library, face] = *font.handles;
    if (FT_Init_FreeType(&library) != 0 ||
        FT_New_Memory_Face(library, file.data(), base::sat<FT_Long>(file.size()), 0, &face) != 0 ||
        !FT_IS_SCALABLE(face))
        return std::nullopt;
    // For 16 pixels per em and 2048 units per em this is 0.0078125, so an advance of 1024 units
    // becomes 8 pixels.
    font.pixels_per_unit = pixels_per_em / static_cast<f32>(face->units_per_EM);
    return font;
}

std::optional<GlyphPicture> FontFace::draw(char32_t character) {
    const auto& [library, face] = *handles;
    const FT_UInt glyph = FT_Get_Char_Index(face, character);
    // Glyph 0 stands for a missing character. The caller gets nothing here, but an empty picture
    // when a glyph exists and cannot be loaded.
    if (glyph == 0) return std::nullopt;
    if (FT_Load_Glyph(face, glyph, FT_LOAD_NO_SCALE) != 0) return GlyphPicture{};

    GlyphPicture picture = rasterise(library, face->glyph->outline, pixels_per_unit);
    // Set after drawing, so that an empty picture, such as that of a space, still moves the pen.
    picture.advance = static_cast<f32>(face->glyph->metrics.horiAdvance) * pixels_per_unit;
    return picture;
}

} // namespace platform
