// Reads and writes a group: the `lane_count` pixels that follow each other in a buffer's bytes.
#pragma once

#include "gpu/formats/color_format.h"
#include "gpu/raster/lanes/vectors.h"
#include "gpu/raster/raster_job.h"

namespace gpu {

namespace {

/// A pixel's bytes lie in the low end of its lane.
inline Words load_pixels(const PixelStore& buffer, u32 first) {
    const u8* bytes = buffer.bytes + first * buffer.bytes_per_pixel;
    if (buffer.bytes_per_pixel == 4) return load<Words>(bytes);
    if (buffer.bytes_per_pixel == 2) return __builtin_convertvector(load<HalfWords>(bytes), Words);
    // The last pixel is read together with the byte before it, since the byte behind it may not belong to the
    // buffer.
    const auto pixel = [&](u32 lane) {
        return lane + 1 < lane_count ? load<u32>(bytes + 3 * lane) : load<u32>(bytes + 3 * lane - 1) >> 8;
    };
    return vector_of<Words>(pixel) & 0xFFFFFF;
}

inline void store_pixels(const PixelStore& buffer, u32 first, Words pixels) {
    u8* bytes = buffer.bytes + first * buffer.bytes_per_pixel;
    if (buffer.bytes_per_pixel == 4) return store(bytes, pixels);
    if (buffer.bytes_per_pixel == 2) return store(bytes, __builtin_convertvector(pixels, HalfWords));
    for (u32 lane = 0; lane < lane_count; ++lane) {
        const u32 pixel = pixels[lane];
        std::memcpy(bytes + 3 * lane, &pixel, 3);
    }
}

inline Words reverse_bytes(Words x) {
    return ((x << 8 | x >> 24) & 0x00FF00FF) | ((x >> 8 | x << 24) & 0xFF00FF00);
}

/// The `width` bits at `low`, repeated to fill a byte.
inline Words widen_channel(Words pixels, u32 low, u32 width) {
    const Words channel = pixels >> low & ((1u << width) - 1);
    return width == 1 ? (channel << 8) - channel : channel << (8 - width) | channel >> (2 * width - 8);
}

/// The top `width` bits of a packed colour's channel, moved to `low`.
inline Words narrow_channel(Words colors, u32 channel, u32 low, u32 width) {
    return (colors >> (8 * channel + 8 - width) & ((1u << width) - 1)) << low;
}

/// `decode_pixel` for a group.
inline Words decode_pixels(ColorFormat format, Words p) {
    const Words opaque = Words{} + 0xFF;
    switch (format) {
    case ColorFormat::Rgb8: return reverse_bytes(p << 8 | opaque);
    case ColorFormat::Rgb565:
        return pack_bytes(widen_channel(p, 11, 5), widen_channel(p, 5, 6), widen_channel(p, 0, 5), opaque);
    case ColorFormat::Rgb5A1:
        return pack_bytes(widen_channel(p, 11, 5), widen_channel(p, 6, 5), widen_channel(p, 1, 5),
                          widen_channel(p, 0, 1));
    case ColorFormat::Rgba4:
        return pack_bytes(widen_channel(p, 12, 4), widen_channel(p, 8, 4), widen_channel(p, 4, 4),
                          widen_channel(p, 0, 4));
    default: return reverse_bytes(p);
    }
}

/// `encode_pixel` for a group.
inline Words encode_pixels(ColorFormat format, Words c) {
    switch (format) {
    case ColorFormat::Rgb8: return reverse_bytes(c) >> 8;
    case ColorFormat::Rgb565:
        return narrow_channel(c, 0, 11, 5) | narrow_channel(c, 1, 5, 6) | narrow_channel(c, 2, 0, 5);
    case ColorFormat::Rgb5A1:
        return narrow_channel(c, 0, 11, 5) | narrow_channel(c, 1, 6, 5) | narrow_channel(c, 2, 1, 5) |
               narrow_channel(c, 3, 0, 1);
    case ColorFormat::Rgba4:
        return narrow_channel(c, 0, 12, 4) | narrow_channel(c, 1, 8, 4) | narrow_channel(c, 2, 4, 4) |
               narrow_channel(c, 3, 0, 4);
    default: return reverse_bytes(c);
    }
}

} // namespace

} // namespace gpu
