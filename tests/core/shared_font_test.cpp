/*
 * Builds shared fonts and checks them as a title would see them: each image is put into emulated
 * memory, relocated, and read back through its own pointers. `Typesetter` does that reading, from
 * character to glyph number to pixels, so an error in the layout shows up as a wrong letter. The
 * WINDIR variable steers which fonts the builder finds: an empty folder there leaves the built-in
 * letters. Some tests also keep a picture of a drawn line for people to look at.
 */
#include <set>

#include <doctest/doctest.h>

#include "base/bytes.h"
#include "base/environment.h"
#include "base/files.h"
#include "core/services/shared_font/glyphs.h"
#include "core/services/shared_font/shared_font.h"
#include "memory/memory.h"
#include "support/pictures.h"
#include "support/sandbox.h"

using namespace memory;
using namespace core;

namespace {

constexpr u32 font_address = 0x18000000;

/// Draws text as a title does: by following the pointers of a block that it has mapped.
struct Typesetter {
    // A cell is 24 pixels high and drawn 4 rows down, so it ends at row 28 of 32.
    static constexpr u32 width = 640, height = 32;

    // The image must be in memory before it is relocated, because relocation changes the pointers
    // in place. It may have been built for any address, as they are moved to `font_address` here.
    explicit Typesetter(const std::vector<u8>& image) : size(static_cast<u32>(image.size())) {
        write_physical(memory, fcram_base, image);
        memory.map_physical(font_address, fcram_base, size, permission::read, MemoryState::Shared);
        relocate_shared_font(memory, font_address, fcram_base, size);
    }

    u32 word(u32 address) { return bus_read32(memory, address); }
    u16 half(u32 address) { return bus_read16(memory, address); }

    // The maps form a linked list that ends with a null pointer. Method 0 numbers a range in
    // sequence: in a map from 0x20, 'A' is the map's first glyph plus 33. Any other method is read
    // as a list of character and glyph pairs. A character that is in range but not listed goes on
    // to the next map.
    std::optional<u32> glyph_of(char16_t character) {
        for (u32 map = word(font_address + 0xAC); map != 0; map = word(map + 8)) {
            if (character < half(map) || character > half(map + 2)) continue;
            if (half(map + 4) == 0) return half(map + 12) + character - half(map);
            for (u32 pair = 0; pair < half(map + 12); ++pair)
                if (half(map + 14 + 4 * pair) == character) return half(map + 16 + 4 * pair);
        }
        return std::nullopt;
    }

    // A sheet holds ten rows of ten cells, 25 pixels apart with a one-pixel border. Glyph 33
    // therefore starts at x 76, y 76 of the first sheet. The result runs from 0 to 15.
    u8 ink(u32 glyph, u32 x, u32 y) {
        x += glyph % 10 * 25 + 1;
        y += glyph % 100 / 10 * 25 + 1;
        // A sheet is 32 tiles of 8 by 8 pixels wide, and the pixels in a tile follow an
        // interleaved order: x gives the even bits and y the odd ones. The pixel at 76, 76 is in
        // tile 297 at position 48, which makes it number 19056.
        u32 pixel = (y / 8 * 32 + x / 8) * 64;
        for (u32 i = 0; i < 3; ++i) pixel |= bits(x, i, 1) << 2 * i | bits(y, i, 1) << (2 * i + 1);
        const u32 sheet = word(word(font_address + 0xA4) + 20) + glyph / 100 * 0x8000;
        // Two pixels share a byte. The lowest bit of the pixel's number is that of x, so an odd x
        // takes the upper four bits.
        return bits(bus_read8(memory, sheet + pixel / 2), x % 2 * 4, 4);
    }

    /// The rows and columns of a glyph's cell, '#' where it is more than half inked.
    std::vector<std::string> shape(char16_t character) {
        std::vector<std::string> rows(24, std::string(24, ' '));
        for (u32 y = 0; y < 24; ++y)
            for (u32 x = 0; x < 24; ++x)
                if (ink(glyph_of(character).value(), x, y) >= 8) rows[y][x] = '#';
        return rows;
    }

    void keep_line(std::string_view name, std::u16string_view text) {
        std::vector<u8> rgba(width * height * 4, 255);
        u32 pen = 4;
        for (const char16_t character : text) {
            // Each glyph has three bytes of widths: the signed space to its left, the width of its
            // ink and the distance to the next letter.
            const u32 glyph = glyph_of(character).value(), widths = word(font_address + 0xA8) + 8 + 3 * glyph;
            // A negative space wraps around in the unsigned sum and still comes out right,
            // provided the pen is at least as far from the left edge. It starts at 4 for that
            // reason.
            const u32 left = pen + static_cast<i8>(bus_read8(memory, widths));
            for (u32 y = 0; y < 24; ++y)
                for (u32 x = 0; x < bus_read8(memory, widths + 1); ++x)
                    if (const u8 shade = ink(glyph, x, y))
                        std::fill_n(&rgba.at(((y + 4) * width + left + x) * 4), 3, 255 - 17 * shade);
            pen += bus_read8(memory, widths + 2);
        }
        keep_picture(name, rgba, width, height);
    }

    Memory memory;
    u32 size;
};

} // namespace

TEST_CASE("without any font the built-in letters serve") {
    // The empty folder stands in for Windows, so the builder finds no font there, whatever the
    // computer has installed.
    const TempFolder windows;
    const ScopedVariable folder("WINDIR", base::path_to_text(windows.path));
    CHECK_FALSE(build_font_stand_in());

    const auto image = build_cfnt_image(0, build_bitmap_font());
    REQUIRE(image.size() == 0x8248);
    // With a base of 0 the pointers equal offsets in the image. The sections must join up: widths
    // begin at 0x8100 and take 0x130 bytes, which is 16 plus 3 for each of 95 characters, rounded
    // up to a multiple of 4. The map then starts at 0x8230 and ends with the image at 0x8248.
    const std::pair<u32, u32> words[] = {{0x08, 0x81C8},      {0x8C, 0x81C8}, {0x90, 4},       {0x98, 0x20},
                                         {0x9C, 0x001F1901},  {0xA4, 0xBC},   {0xA8, 0x8108},  {0xAC, 0x8238},
                                         {0xB8, 0x804C},      {0xD0, 0x100},  {0x8104, 0x130}, {0x8234, 0x18},
                                         {0x8238, 0x007E0020}};
    for (const auto& [offset, value] : words) CHECK(base::load<u32>(&image[offset]) == value);

    Typesetter title(image);
    CHECK(title.shape('A')[0] == "      ######            ");
    CHECK(title.shape('A')[14] == "##################      ");
    title.keep_line("font_bitmap", u"Hello, console! 0123 {?}");
}

TEST_CASE("the stand-in draws Latin and Japanese from the computer's font") {
    // Linux asks fontconfig; Windows looks for its own fonts by name.
    const TempFolder windows;
    REQUIRE(base::create_folders(windows / "Fonts"));
    std::filesystem::copy_file("/usr/share/fonts/opentype/ipafont-gothic/ipag.ttf",
                               windows / "Fonts/msgothic.ttc");
    // Off Windows the variable is removed, so the search goes through fontconfig and not through
    // the folder.
    const ScopedVariable folder("WINDIR", base::on_windows ? std::optional(base::path_to_text(windows.path))
                                                           : std::nullopt);

    const auto font = build_font_stand_in();
    REQUIRE(font);
    CHECK(font->glyphs.size() > 7000);
    CHECK(font->default_char_width == 22);

    const auto image = build_cfnt_image(0x14000000, *font);
    CHECK(image.size() <= 0x332000);
    Typesetter title(image);
    // Relocating an image built for another address must give the same bytes as building it for
    // the final one.
    CHECK(std::ranges::equal(title.memory.physical.fcram.span().first(image.size()),
                             build_cfnt_image(font_address, *font)));

    // "One" is a single stroke across the middle, and a Latin capital stands on the baseline.
    const auto inked_rows = [&](char16_t character) {
        std::vector<u32> rows;
        for (u32 y = 0; const auto& row : title.shape(character)) {
            if (row.find('#') != row.npos) rows.push_back(y);
            ++y;
        }
        return rows;
    };
    CHECK(inked_rows(u'一').size() <= 3);
    CHECK(title.shape(u'一')[inked_rows(u'一').at(0)].find("################") != std::string::npos);
    CHECK(inked_rows('H').back() >= 18);
    CHECK(inked_rows('H').back() <= 19);
    CHECK(inked_rows(' ').empty());
    title.keep_line("font_stand_in", u"Héllo, jumpy façade! こんにちは、世界。カタカナ ①→");
}

TEST_CASE("the signs of the console's buttons are discs with a letter cut out") {
    const TempFolder windows;
    const ScopedVariable folder("WINDIR", base::path_to_text(windows.path));
    Typesetter title(build_cfnt_image(0, build_best_font()));
    std::set<std::vector<std::string>> shapes;
    for (const char16_t button : std::u16string_view(u"\uE000\uE001\uE002\uE003\uE004\uE005")) {
        // The set returns the element it holds, even if an equal one was there before. The count
        // after the loop is six only if all the signs differ.
        const auto& rows = *shapes.insert(title.shape(button)).first;
        CHECK(rows[2].find("######") != std::string::npos);
        CHECK(std::ranges::count(rows[11], '#') < 20);
    }
    CHECK(shapes.size() == 6);
    CHECK(title.shape(u'\uE020') != title.shape(u'\uE024'));
    title.keep_line("font_signs", u"Hold \uE000\uE001\uE002\uE003\uE004\uE005"
                                  u"\uE008\uE009\uE00C\uE00D\uE00E\uE020\uE021\uE027");
}

TEST_CASE("each character comes from the first font that has it") {
    const TempFolder windows;
    const ScopedVariable folder("WINDIR", base::path_to_text(windows.path));
    REQUIRE(base::create_folders(windows / "Fonts"));
    const auto has = [](char16_t character) {
        return std::ranges::count(build_font_stand_in().value().glyphs, character,
                                  &GeneratedGlyph::code_point);
    };
    std::filesystem::copy_file("/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf",
                               windows / "Fonts/meiryo.ttc");
    CHECK((has(u'é') == 1 && has(u'あ') == 0));
    std::filesystem::copy_file("/usr/share/fonts/opentype/ipafont-gothic/ipag.ttf",
                               windows / "Fonts/msgothic.ttc");
    CHECK((has(u'é') == 1 && has(u'あ') == 1));
}

TEST_CASE("a damaged font's pointers lead to no write outside its block") {
    auto image = build_cfnt_image(0, build_bitmap_font());
    constexpr u32 outside = 0x9000;
    // This is the map's pointer to the next map. Following it would put that map's own next
    // pointer exactly at `outside`, where the word "keep" would be overwritten.
    base::store<u32>(&image[0x8240], outside - 8);
    Memory memory;
    write_physical(memory, fcram_base, image);
    write_physical(memory, fcram_base + outside, base::bytes_of("keep"));
    // The size given here reaches past `outside`, so it cannot be what keeps the relocation away
    // from there. Pointers that are sound must still be moved, as the next check shows.
    relocate_shared_font(memory, font_address, fcram_base, 0x10000);
    CHECK(base::load<u32>(&memory.physical.fcram[0xA4]) == font_address + 0xBC);
    CHECK(base::text_of(memory.physical.fcram.span().subspan(outside, 4)) == "keep");
}
