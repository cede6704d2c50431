#include "frontend/gui/fonts.h"

#include <misc/freetype/imgui_freetype.h>

#include "base/bytes.h"
#include "base/file_map.h"
#include "base/sat.h"
#include "embedded/monospace_font.h"
#include "embedded/regular_font.h"
#include "embedded/strong_font.h"
#include "platform/fonts.h"

namespace frontend::gui {

namespace {

struct Script {
    const char* language;
    /// A font that lacks this character is of no use.
    char32_t probe;
    std::vector<const char*> windows_files;
};

const Script scripts[] = {
    {"ja", 0x3042, {"YuGothM.ttc", "meiryo.ttc", "msgothic.ttc"}},
    {"ko", 0xD55C, {"malgun.ttf"}},
    {"zh-cn", 0x6C49, {"msyh.ttc", "simsun.ttc"}},
};

std::vector<std::filesystem::path> candidates_for(const Script& script) {
    std::vector<std::filesystem::path> paths;
    if (const auto folder = platform::windows_fonts_dir()) {
        for (const char* file : script.windows_files) paths.push_back(*folder / file);
    } else if (const auto preferred = platform::system_font_for(script.language, script.probe)) {
        paths.push_back(*preferred);
    }
    return paths;
}

std::optional<base::FileMap> font_for(const Script& script) {
    for (const std::filesystem::path& path : candidates_for(script)) {
        auto file = base::FileMap::open(path);
        auto face = file ? platform::FontFace::open(file->bytes(), style::plain.size) : std::nullopt;
        if (face && face->draw(script.probe)) return std::move(*file);
    }
    return std::nullopt;
}

/// Looked for once, and kept to the program's end: every atlas borrows them.
const std::vector<base::FileMap>& system_fonts() {
    static const std::vector<base::FileMap> fonts = [] {
        std::vector<base::FileMap> found;
        for (const Script& script : scripts)
            if (auto font = font_for(script)) found.push_back(std::move(*font));
        return found;
    }();
    return fonts;
}

ImFont* add_file(ImFontAtlas& atlas, std::span<const u8> file, f32 size, ImFontConfig config) {
    config.FontDataOwnedByAtlas = false;
    config.FontLoaderFlags |= ImGuiFreeTypeLoaderFlags_LightHinting;
    return atlas.AddFontFromMemoryTTF(const_cast<u8*>(file.data()), base::sat<int>(file.size()), size,
                                      &config);
}

ImFont* add_face(ImFontAtlas& atlas, std::string_view file, unsigned loader_flags = 0) {
    const f32 height = font_height(style::plain.size);
    ImFontConfig own;
    own.FontLoaderFlags = loader_flags;
    ImFont* const font = add_file(atlas, base::bytes_of(file), height, own);

    ImFontConfig fallback;
    fallback.MergeMode = true;
    // This flag has a font sized by its em, so that a tall one is not shrunk to our lines' height.
    fallback.FontLoaderFlags = ImGuiFreeTypeLoaderFlags_Bitmap;
    // The monospace font has symbols that the other faces lack.
    add_file(atlas, base::bytes_of(embedded::monospace_font), height / font_height_per_em, fallback);
    for (const base::FileMap& other : system_fonts())
        add_file(atlas, other.bytes(), height / font_height_per_em, fallback);
    return font;
}

} // namespace

Fonts load_fonts(ImFontAtlas& atlas) {
    const Fonts fonts{add_face(atlas, embedded::regular_font), add_face(atlas, embedded::strong_font),
                      add_face(atlas, embedded::monospace_font),
                      add_face(atlas, embedded::regular_font, ImGuiFreeTypeLoaderFlags_Oblique)};
    // Hinted letters advance by whole pixels already. The toolkit would round that to whole points.
    for (ImFontConfig& source : atlas.Sources) source.PixelSnapH = false;
    return fonts;
}

} // namespace frontend::gui
