/*
 * Turns one 64-bit block into sixteen opaque colours. The upper word gives a base colour and a
 * brightness codeword for each half of the block, from which each half gets a palette of four
 * colours. The lower word then picks a palette entry for each texel.
 */
#include "gpu/formats/etc1.h"

#include <algorithm>

namespace gpu {

namespace {

using Color = std::array<i32, 3>;
using Palette = std::array<u32, 4>;

constexpr i32 modifiers[8][2] = {{2, 8},   {5, 17},  {9, 29},   {13, 42},
                                 {18, 60}, {24, 80}, {33, 106}, {47, 183}};

i32 widen_5_bits(i32 value) {
    return value << 3 | value >> 2;
}

/// The base colours of the block's two halves. `header` is the block's upper word.
std::array<Color, 2> base_colors(u32 header) {
    const bool differential = bit(header, 1);
    std::array<Color, 2> colors;
    for (u32 channel = 0; channel < 3; ++channel) {
        const u32 field = bits(header, 24 - 8 * channel, 8);
        if (differential) {
            const auto first = static_cast<i32>(field >> 3);
            colors[0][channel] = widen_5_bits(first);
            // The low three bits are a signed step from the first colour, added before widening. A
            // first value of 30 with a step of 3 gives 33, which is held at 31 and widens to 255.
            colors[1][channel] = widen_5_bits(std::clamp(first + sign_extend(field, 3), 0, 31));
        } else {
            colors[0][channel] = static_cast<i32>(17 * (field >> 4));
            colors[1][channel] = static_cast<i32>(17 * (field & 0xF));
        }
    }
    return colors;
}

Palette palette(const Color& base, u32 codeword) {
    const auto brightened = [&](i32 modifier) {
        const auto channel = [&](u32 k) { return static_cast<u32>(std::clamp(base[k] + modifier, 0, 255)); };
        return channel(0) | channel(1) << 8 | channel(2) << 16 | 0xFF000000;
    };
    const auto [small, large] = modifiers[codeword];
    return {brightened(small), brightened(large), brightened(-small), brightened(-large)};
}

} // namespace

std::array<u32, 16> decode_etc1_block(u64 block) {
    const auto header = static_cast<u32>(block >> 32), choices = static_cast<u32>(block);
    const auto bases = base_colors(header);
    const Palette palettes[] = {palette(bases[0], bits(header, 5, 3)), palette(bases[1], bits(header, 2, 3))};
    const bool halves_are_stacked = bit(header, 0);

    std::array<u32, 16> texels;
    for (u32 k = 0; k < texels.size(); ++k) {
        // Texel k lies in column k / 4 and row k % 4. Texel 6, in column 1 and row 2, is in the
        // second half when the halves are stacked, and in the first when they stand side by side.
        const u32 half = (halves_are_stacked ? k % 4 : k / 4) / 2;
        texels[k] = palettes[half][bits(choices, k, 1) + 2 * bits(choices, 16 + k, 1)];
    }
    return texels;
}

} // namespace gpu
