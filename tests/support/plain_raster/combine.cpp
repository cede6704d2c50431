/*
 * Computes a fragment's colour by running six combiner stages in a row, each able to use the
 * result of the one before. A stage picks three sources, alters them by operand codes, and applies
 * one operation to colour and one to alpha. A separate buffer value trails the chain.
 */
#include <algorithm>

#include "support/plain_raster/stages.h"

using namespace gpu;

namespace plain {
namespace {

f32 color_operand(const Vec4& source, u32 code, int channel) {
    switch (code) {
    case 1: return 1 - source[channel];
    case 2: return source[3];
    case 3: return 1 - source[3];
    // Codes 4, 8 and 12 spread red, green or blue over the channels: 8 / 4 - 1 = 1 is green.
    case 4:
    case 8:
    case 12: return source[code / 4 - 1];
    case 5:
    case 9:
    case 13: return 1 - source[code / 4 - 1];
    default: return source[channel];
    }
}

f32 alpha_operand(const Vec4& source, u32 code) {
    // Codes 0, 2, 4 and 6 pick alpha, red, green and blue: code 4 gives (2 + 3) % 4 = 1. An odd
    // code inverts the channel of the code below it.
    const f32 value = source[(code / 2 + 3) % 4];
    return code % 2 ? 1 - value : value;
}

f32 operate(u32 operation, f32 a, f32 b, f32 c) {
    switch (operation) {
    case 0:
    case 6:
    case 7: return a;
    case 1: return a * b;
    case 2: return at_most(a + b, 1);
    case 3: return clamp(a + b - 0.5f);
    case 4: return a * c + b * (1 - c);
    case 5: return at_least(a - b, 0);
    case 8: return at_most(a * b + c, 1);
    default: return at_most(a + b, 1) * c;
    }
}

Vec4 run_stage(const u32* words, const auto& source) {
    std::array<Vec4, 3> in;
    for (u32 k = 0; k < 3; ++k) {
        const Vec4 color = source(bits(words[0], 4 * k, 4));
        for (int c = 0; c < 3; ++c) in[k][c] = color_operand(color, bits(words[1], 4 * k, 4), c);
        in[k][3] = alpha_operand(source(bits(words[0], 16 + 4 * k, 4)), bits(words[1], 12 + 4 * k, 3));
    }
    f32 dot = 0;
    for (int c = 0; c < 3; ++c) dot += (2 * in[0][c] - 1) * (2 * in[1][c] - 1);
    const u32 color_operation = bits(words[2], 0, 4);
    Vec4 out;
    for (int c = 0; c < 4; ++c) {
        const u32 field = c < 3 ? 0 : 16;
        // Operation 7 puts the dot product in alpha too, while 6 leaves alpha to its own
        // operation.
        const bool is_dot = color_operation == 7 || (color_operation == 6 && c < 3);
        const f32 value =
            is_dot ? clamp(dot) : operate(bits(words[2], field, 4), in[0][c], in[1][c], in[2][c]);
        // `%` binds before the shift, so field values 0 to 3 scale by 1, 2, 4 and 1.
        out[c] = clamp(value * (1 << bits(words[4], field, 2) % 3));
    }
    return out;
}

} // namespace

Vec4 combine(const Registers& r, const Vec4& primary, const TextureColors& textures,
             const Lighting& lighting) {
    Vec4 previous = primary, buffer{}, pending = unpack(r[0x0FD]);
    for (u32 stage = 0; stage < 6; ++stage) {
        // The words are not contiguous: stage 3 starts at 0x0D8, stage 4 at 0x0F0.
        const u32* words = &r[stage < 4 ? 0x0C0 + 8 * stage : 0x0D0 + 8 * stage];
        const auto source = [&](u32 id) {
            if (id < 3) return id == 0 ? primary : id == 1 ? lighting.primary : lighting.secondary;
            if (id < 7) return textures[id - 3];
            return id == 13 ? buffer : id == 14 ? unpack(words[3]) : previous;
        };
        const bool hands_on = words[0] == 0x0FFF0FFF && (words[1] | words[2] | words[4]) == 0;
        if (!hands_on) previous = run_stage(words, source);
        // Taken before this stage's result enters `pending`, so stage 0's result is first seen as
        // source 13 in stage 2, not in stage 1.
        buffer = pending;
        if (stage < 4 && bit(r[0x0E0], 8 + stage)) std::copy_n(previous.begin(), 3, pending.begin());
        if (stage < 4 && bit(r[0x0E0], 12 + stage)) pending[3] = previous[3];
    }
    return previous;
}

} // namespace plain
