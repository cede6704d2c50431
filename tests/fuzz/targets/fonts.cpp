// A dump of the console's font, whose pointers are moved to where a title maps it.
// Watches: core/services/shared_font/relocate.cpp
#include "core/services/shared_font/shared_font.h"
#include "fuzz/target.h"
#include "memory/memory.h"

namespace {

// Copies the input to the start of emulated memory, has relocate_shared_font move its pointers for
// the given address, and checks that the bytes behind the input are unchanged.
constexpr u32 address = 0x14000000, max_size = 0x1000;

/// Without glyphs: only the sections that hold pointers.
std::vector<u8> tiny_font() {
    // The header starts after 0x80 zero bytes and the finished vector is 0xF8 long, which leaves
    // the 0x78 that CFNT states.
    std::vector<u8> font(0x80);
    const auto add = [&](std::string_view magic, std::initializer_list<u32> words) {
        font.insert(font.end(), magic.begin(), magic.end());
        for (const u32 word : words) base::append(font, word);
    };
    add("CFNT", {0x0014FEFF, 0, 0x78, 4});
    // Three of these words are offsets from the vector's start to 8 bytes into a section: TGLP
    // starts at 0xB4, which gives 0xBC.
    add("FINF", {0x20, 0, 0, 0xBC, 0xDC, 0xEC, 0});
    add("TGLP", {0x20, 0, 0, 0, 0, 0, 0x100});
    add("CWDH", {0x10, 0, 0});
    add("CMAP", {0x14, 0, 0, 0});
    return font;
}

struct Fonts : FuzzTarget {
    Seeds seeds() override { return {tiny_font()}; }

    void feed(Input input) override {
        input = input.first(std::min<size_t>(input.size(), max_size));
        // Twice the longest input, so at least 0x1000 filler bytes follow it.
        const std::span<u8> pages = memory.physical.fcram.span().first(2 * max_size);
        std::ranges::fill(pages, 1);
        std::ranges::copy(input, pages.begin());
        core::relocate_shared_font(memory, address, memory::fcram_base, static_cast<u32>(input.size()));
        promised(std::ranges::all_of(pages.subspan(input.size()), [](u8 byte) { return byte == 1; }),
                 "nothing outside the font is written");
    }

    memory::Memory memory;
};

const Listed<Fonts> listed("fonts");

} // namespace
