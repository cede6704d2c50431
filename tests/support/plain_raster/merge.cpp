/*
 * Takes one fragment through the depth, alpha and stencil tests, then fog and blending or a logic
 * operation, and writes depth, stencil and colour to their buffers in `vram`. `merge` sets the
 * order and counts a failed test or a written pixel in the statistics. With no stencil in play, a
 * fragment that fails on depth is dropped before `shade` is called.
 */
#include <algorithm>

#include "gpu/formats/color_format.h"
#include "support/plain_raster/stages.h"

using namespace gpu;

namespace plain {
namespace {

/// `test` has the switch in bit 0 and the function in bits 4-6.
bool passes(u32 test, f32 a, f32 b) {
    // Indexed by the function: test word 0x41 has the switch on and function 4, so it asks for a <
    // b.
    const bool results[] = {false, true, a == b, a != b, a<b, a <= b, a> b, a >= b};
    return !bit(test, 0) || results[bits(test, 4, 3)];
}

u8 stencil_after(u32 action, int stored, int reference) {
    const int results[] = {stored,  0,          reference, std::min(stored + 1, 255), std::max(stored - 1, 0),
                           ~stored, stored + 1, stored - 1};
    // Actions 3 and 4 stop at 255 and 0, whereas 6 and 7 wrap in the cast: 255 + 1 is stored as 0.
    return static_cast<u8>(results[action]);
}

u32 fogged(const Gpu& gpu, u32 color, f32 depth) {
    const Registers& r = gpu.registers;
    if (bits(r[0x0E0], 0, 3) != 5) return color;
    // `f` is the share of the fragment's own colour: 1 leaves it unchanged, 0 gives pure fog
    // colour. Alpha is passed through.
    const f32 f = clamp(curve(gpu.fog_lut.entries, bit(r[0x0E0], 16) ? 1 - depth : depth));
    const auto channel = [&](u32 low) {
        return static_cast<u32>(clamp(bits(r[0x0E1], low, 8) * (1 - f) + bits(color, low, 8) * f, 0, 255));
    };
    return pack_color(channel(0), channel(8), channel(16), color >> 24);
}

u32 blend(const Registers& r, const Vec4& s, const Vec4& t) {
    const Vec4 k = unpack(r[0x103]);
    u32 result = 0;
    for (u32 c = 0; c < 4; ++c) {
        const f32 factors[] = {0,        1,        s[c],     1 - s[c], t[c],
                               1 - t[c], s[3],     1 - s[3], t[3],     1 - t[3],
                               k[c],     1 - k[c], k[3],     1 - k[3], c < 3 ? std::min(s[3], 1 - t[3]) : 1,
                               1};
        const u32 function = c < 3 ? r[0x101] : r[0x101] >> 8;
        const f32 from = factors[bits(function, 16, 4)] * s[c], to = factors[bits(function, 20, 4)] * t[c];
        const f32 equations[] = {from + to, from - to, to - from, std::min(s[c], t[c]), std::max(s[c], t[c])};
        // Function codes 5 to 7 fall back to addition. Minimum and maximum use the colours without
        // their factors.
        result |= to_byte(equations[function % 8 < 5 ? function % 8 : 0]) << 8 * c;
    }
    return result;
}

u32 logic(u32 code, u32 s, u32 d) {
    const u32 results[] = {0,        s & d, s & ~d,   s,     ~0u,      ~s,     d,      ~d,
                           ~(s & d), s | d, ~(s | d), s ^ d, ~(s ^ d), ~s & d, s | ~d, ~s | d};
    return results[code % 16];
}

void write_colour(const Registers& r, std::span<u8> vram, u64 pixel, u32 color) {
    const u32 code = bits(r[0x117], 16, 3);
    // Codes 2 and 3 change places before the lookup; the others are used as they are.
    const ColorFormat format = color_format_from_code(code / 2 == 1 ? code ^ 1 : code);
    u8* bytes = &at_address_register(vram, r[0x11D])[pixel * bytes_per_pixel(format)];
    const u32 old = decode_pixel(format, bytes);
    const u32 merged = bit(r[0x100], 8) ? blend(r, unpack(color), unpack(old)) : logic(r[0x102], color, old);
    // A channel whose mask bit is clear keeps its old value, since the pixel is encoded again as a
    // whole.
    const auto channel = [&](u32 c) { return bits(bit(r[0x107], 8 + c) ? merged : old, 8 * c, 8); };
    encode_pixel(format, pack_color(channel(0), channel(1), channel(2), channel(3)), bytes);
}

} // namespace

void merge(const Gpu& gpu, std::span<u8> vram, u64 pixel, f32 depth, const std::function<Vec4()>& shade,
           RasterStats& stats) {
    const Registers& r = gpu.registers;
    // Format 0 takes 2 bytes a pixel, format 2 takes 3, and format 3 takes 4: three of depth and a
    // last one of stencil.
    const u32 format = r[0x116] % 4, depth_size = format == 0 ? 2 : 3;
    u8* stored = &at_address_register(vram, r[0x11C])[pixel * (depth_size + format % 2)];
    u32 stored_depth = 0;
    std::memcpy(&stored_depth, stored, depth_size);
    // Scales depth to the buffer's integer steps: with 16 bits, 0.5 becomes floor(32767.5) =
    // 32767.
    const f32 steps = std::floor(depth * ((1 << 8 * depth_size) - 1));
    const bool in_front = passes(r[0x107], steps, stored_depth), may_write = r[0x115] != 0;
    const u32 write_mask = may_write ? bits(r[0x105], 8, 8) : 0;
    // Stencil work is also needed with the test switched off, as long as the mask lets bits
    // through and some action is not 0.
    const bool has_stencil =
        format == 3 && (bit(r[0x105], 0) || (write_mask != 0 && (r[0x106] & 0x777) != 0));
    if (!has_stencil && !in_front) return void(++stats.depth_failures);

    const Vec4 color = shade();
    // Comes before the stencil update, so a fragment rejected on alpha leaves the stencil and
    // depth buffers untouched.
    if (!passes(r[0x104], to_byte(color[3]), bits(r[0x104], 8, 8))) return void(++stats.alpha_failures);
    if (has_stencil) {
        const u32 reference = bits(r[0x105], 16, 8), mask = r[0x105] >> 24;
        const bool inside = passes(r[0x105], reference & mask, stored[3] & mask);
        // The actions for a failed stencil test, a failed depth test and success lie at bits 0, 4
        // and 8.
        const u8 wanted = stencil_after(bits(r[0x106],
                                             !inside     ? 0
                                             : !in_front ? 4
                                                         : 8,
                                             3),
                                        stored[3], reference);
        // Written before the two returns below, because failures have stencil actions of their
        // own. Bits outside the write mask keep their stored value.
        stored[3] = static_cast<u8>((stored[3] & ~write_mask) | (wanted & write_mask));
        if (!inside) return void(++stats.stencil_failures);
        if (!in_front) return void(++stats.depth_failures);
    }
    if (may_write && bit(r[0x107], 12)) {
        const auto value = static_cast<u32>(at_least(steps, 0));
        std::memcpy(stored, &value, depth_size);
    }
    // Depth is already stored by now, so a pass with colour writes off still fills the depth
    // buffer.
    if (r[0x113] == 0 || bits(r[0x107], 8, 4) == 0) return;
    const u32 packed = pack_color(to_byte(color[0]), to_byte(color[1]), to_byte(color[2]), to_byte(color[3]));
    write_colour(r, vram, pixel, fogged(gpu, packed, depth));
    ++stats.pixels_written;
}

} // namespace plain
