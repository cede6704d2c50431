// Writes a font as the block that titles read: header, font information, glyph sheets, widths, character
// maps.
#include "core/services/shared_font/glyphs.h"
#include "core/services/shared_font/shared_font.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/log/log.h"

namespace core {

namespace {

constexpr base::Log logger{"morvek_core::services::shared_font"};

constexpr u32 sheets_start = 0x100;
constexpr u32 max_block_size = 0x332000;

/// A sheet is a texture of 4-bit alpha, with a blank line of pixels around every cell.
constexpr u32 sheet_side = 256, sheet_bytes = sheet_side * sheet_side / 2;
constexpr u32 cells_across = 10, cells_per_sheet = cells_across * cells_across,
              cell_pitch = glyph_cell_size + 1;
constexpr u16 alpha4_format = 0xB;

/// So many code points in a row are worth a map of their own.
constexpr size_t shortest_direct_run = 16;
enum class MapMethod : u16 { direct = 0, scan = 2 };

struct CharacterMap {
    MapMethod method;
    char16_t first = 0, last = 0;
    /// Direct: the first glyph's index. Scan: the number of pairs, then each code point with its glyph's
    /// index.
    std::vector<u16> entries;
};

std::vector<CharacterMap> plan_maps(const std::vector<GeneratedGlyph>& glyphs) {
    std::vector<CharacterMap> maps;
    CharacterMap scan{.method = MapMethod::scan, .entries = {0}};
    for (size_t start = 0, end = 0; start < glyphs.size(); start = end) {
        do ++end;
        while (end < glyphs.size() && glyphs[end].code_point == glyphs[end - 1].code_point + 1);
        const char16_t first = glyphs[start].code_point, last = glyphs[end - 1].code_point;
        if (end - start >= shortest_direct_run) {
            maps.push_back({MapMethod::direct, first, last, {static_cast<u16>(start)}});
            continue;
        }
        if (scan.entries[0] == 0) scan.first = first;
        scan.last = last;
        scan.entries[0] += static_cast<u16>(end - start);
        for (size_t index = start; index < end; ++index)
            scan.entries.insert(scan.entries.end(), {glyphs[index].code_point, static_cast<u16>(index)});
    }
    if (scan.entries[0] != 0 || maps.empty()) maps.push_back(scan);
    return maps;
}

/// Where a pixel lies on a sheet, counted in pixels: tiles of 8 by 8, within which the bits of x and y
/// alternate.
u32 tiled_position(u32 x, u32 y) {
    const auto spread = [](u32 value) { return (value & 1) | (value & 2) << 1 | (value & 4) << 2; };
    return (y / 8 * (sheet_side / 8) + x / 8) * 64 + (spread(x) | spread(y) << 1);
}

void draw_cell(u8* sheet, u32 cell, const GeneratedGlyph& glyph) {
    const u32 left = cell % cells_across * cell_pitch + 1, top = cell / cells_across * cell_pitch + 1;
    for (u32 y = 0; y < glyph_cell_size; ++y) {
        for (u32 x = 0; x < glyph_cell_size; ++x) {
            const u32 position = tiled_position(left + x, top + y);
            sheet[position / 2] |= glyph.pixels[y][x] << (position % 2 * 4);
        }
    }
}

class ImageWriter {
public:
    ImageWriter(u32 base_address, const GeneratedFont& source) : base(base_address), font(source) {}

    std::vector<u8> write() && {
        const auto maps = plan_maps(font.glyphs);
        const auto [block_size, file_size] = write_headers(3 + maps.size());
        const auto [to_sheets, to_widths, to_maps] = write_information();
        write_sheets(to_sheets);
        write_widths(to_widths);
        size_t link = to_maps;
        for (const CharacterMap& map : maps) link = write_map(link, map);
        fill(block_size, image.size() - font_start);
        fill(file_size, image.size() - font_start);
        return std::move(image);
    }

private:
    template <class T> void put(std::initializer_list<T> values) {
        for (const T value : values) base::append(image, value);
    }
    void put_magic(std::string_view magic) { image.insert(image.end(), magic.begin(), magic.end()); }

    /// A word whose value is known later; gives its offset.
    size_t blank() {
        put<u32>({0});
        return image.size() - 4;
    }
    void fill(size_t word, size_t value) { base::store(&image[word], static_cast<u32>(value)); }
    void point_here(size_t word) { fill(word, base + image.size()); }

    /// A section is its magic, its size and its content.
    size_t open_section(std::string_view magic) {
        put_magic(magic);
        return blank();
    }
    void close_section(size_t size_word) {
        image.resize(align_up(image.size(), 4));
        fill(size_word, image.size() - (size_word - 4));
    }

    /// Gives the two words that hold the font's size.
    std::array<size_t, 2> write_headers(size_t section_count) {
        constexpr u32 loaded = 2, standard_font = 1, version = 0x03000000;
        constexpr u16 byte_order_mark = 0xFEFF, header_size = 0x14;
        put<u32>({loaded, standard_font});
        const size_t block_size = blank();
        image.resize(font_start);
        put_magic("CFNU");
        put<u16>({byte_order_mark, header_size});
        put<u32>({version});
        const size_t file_size = blank();
        put<u32>({static_cast<u32>(section_count)});
        return {block_size, file_size};
    }

    /// Gives the words that point at the sheets' description, the widths and the first map.
    std::array<size_t, 3> write_information() {
        constexpr u8 texture_font = 1, line_feed = 25, utf16 = 1;
        const auto question_mark = std::ranges::find(font.glyphs, u'?', &GeneratedGlyph::code_point);
        const size_t section = open_section("FINF");
        put<u8>({texture_font, line_feed});
        put<u16>(
            {static_cast<u16>(question_mark == font.glyphs.end() ? 0 : question_mark - font.glyphs.begin())});
        put<u8>({0, glyph_cell_size, font.default_char_width, utf16});
        const std::array links = {blank(), blank(), blank()};
        put<u8>({glyph_cell_size, glyph_cell_size, font.ascent});
        close_section(section);
        return links;
    }

    void write_sheets(size_t link) {
        const size_t sheet_count =
            std::max<size_t>(1, align_up(font.glyphs.size(), cells_per_sheet) / cells_per_sheet);
        u8 widest = glyph_cell_size;
        for (const auto& glyph : font.glyphs) widest = std::max(widest, glyph.char_width);

        const size_t section = open_section("TGLP");
        point_here(link);
        put<u8>({glyph_cell_size, glyph_cell_size, font.ascent, widest});
        put<u32>({sheet_bytes});
        put<u16>({static_cast<u16>(sheet_count), alpha4_format, cells_across, cells_across, sheet_side,
                  sheet_side});
        put<u32>({base + sheets_start});
        image.resize(sheets_start + sheet_count * sheet_bytes);
        for (u32 i = 0; i < font.glyphs.size(); ++i)
            draw_cell(&image[sheets_start + i / cells_per_sheet * sheet_bytes], i % cells_per_sheet,
                      font.glyphs[i]);
        close_section(section);
    }

    void write_widths(size_t link) {
        const size_t section = open_section("CWDH");
        point_here(link);
        put<u16>({0, static_cast<u16>(std::max<size_t>(font.glyphs.size(), 1) - 1)});
        blank(); // no further widths
        for (const auto& glyph : font.glyphs)
            put<u8>({static_cast<u8>(glyph.left), glyph.glyph_width, glyph.char_width});
        close_section(section);
    }

    /// Gives the word that would point at a further map.
    size_t write_map(size_t link, const CharacterMap& map) {
        const size_t section = open_section("CMAP");
        point_here(link);
        put<u16>({map.first, map.last, static_cast<u16>(map.method), 0});
        const size_t next = blank();
        for (const u16 entry : map.entries) put<u16>({entry});
        close_section(section);
        return next;
    }

    const u32 base;
    const GeneratedFont& font;
    std::vector<u8> image;
};

} // namespace

std::vector<u8> build_cfnt_image(u32 base, const GeneratedFont& font) {
    auto image = ImageWriter(base, font).write();
    if (image.size() > max_block_size)
        logger.warn("the shared font's stand-in takes 0x{:X} bytes, more than a title may map", image.size());
    return image;
}

std::vector<u8> shared_font_image(u32 base) {
    static const GeneratedFont font = build_best_font();
    return build_cfnt_image(base, font);
}

} // namespace core
