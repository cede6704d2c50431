// The five pixel formats of colour buffers and framebuffers, and their codecs. A canonical pixel is a u32
// with red in bits 0-7, then green, blue and alpha, so an array of them is an RGBA picture.
#pragma once

#include <string_view>

#include "base/bytes.h"

namespace gpu {

/// Numbered as in framebuffer format words and display transfers.
enum class ColorFormat : u8 { Rgba8, Rgb8, Rgb565, Rgb5A1, Rgba4 };

/// From the low three bits of `code`; 5 to 7 are `Rgba4` too.
constexpr ColorFormat color_format_from_code(u32 code) {
    return static_cast<ColorFormat>(std::min(bits(code, 0, 3), u32{4}));
}

/// From the codes of the colour buffer's register and of textures. Codes above 4 are `Rgba4` too.
constexpr ColorFormat color_buffer_format(u32 code) {
    constexpr ColorFormat formats[] = {ColorFormat::Rgba8, ColorFormat::Rgb8, ColorFormat::Rgb5A1,
                                       ColorFormat::Rgb565, ColorFormat::Rgba4};
    return formats[std::min(code, u32{4})];
}

constexpr u32 bytes_per_pixel(ColorFormat format) {
    return format == ColorFormat::Rgba8 ? 4 : format == ColorFormat::Rgb8 ? 3 : 2;
}

constexpr std::string_view color_format_name(ColorFormat format) {
    constexpr std::string_view names[] = {"Rgba8", "Rgb8", "Rgb565", "Rgb5A1", "Rgba4"};
    return names[static_cast<size_t>(format)];
}

constexpr u32 pack_color(u32 red, u32 green, u32 blue, u32 alpha) {
    return red | green << 8 | blue << 16 | alpha << 24;
}

/// The channel of `count` bits (4 to 8) at bit `low`, widened to eight by repeating its top bits.
constexpr u32 widen_channel(u32 pixel, unsigned low, unsigned count) {
    const u32 value = bits(pixel, low, count);
    return value << (8 - count) | value >> (2 * count - 8);
}

/// Reads `bytes_per_pixel(format)` bytes.
[[gnu::always_inline]] inline u32 decode_pixel(ColorFormat format, const u8* bytes) {
    if (format == ColorFormat::Rgba8) return __builtin_bswap32(base::load<u32>(bytes));
    if (format == ColorFormat::Rgb8) return pack_color(bytes[2], bytes[1], bytes[0], 255);

    const u32 pixel = base::load<u16>(bytes);
    const auto channel = [pixel](unsigned low, unsigned count) { return widen_channel(pixel, low, count); };
    switch (format) {
    case ColorFormat::Rgb565: return pack_color(channel(11, 5), channel(5, 6), channel(0, 5), 255);
    case ColorFormat::Rgb5A1:
        return pack_color(channel(11, 5), channel(6, 5), channel(1, 5), (pixel & 1) * 255);
    default: return pack_color(channel(12, 4), channel(8, 4), channel(4, 4), channel(0, 4));
    }
}

/// Writes `bytes_per_pixel(format)` bytes. Channels are cut, not rounded.
[[gnu::always_inline]] inline void encode_pixel(ColorFormat format, u32 color, u8* bytes) {
    const auto red = [color](unsigned count) { return bits(color, 8 - count, count); };
    const auto green = [color](unsigned count) { return bits(color, 16 - count, count); };
    const auto blue = [color](unsigned count) { return bits(color, 24 - count, count); };
    const auto alpha = [color](unsigned count) { return bits(color, 32 - count, count); };
    const auto store = [bytes](u32 pixel) { base::store(bytes, static_cast<u16>(pixel)); };

    switch (format) {
    case ColorFormat::Rgba8: return base::store(bytes, __builtin_bswap32(color));
    case ColorFormat::Rgb8: bytes[2] = static_cast<u8>(red(8)); return store(green(8) << 8 | blue(8));
    case ColorFormat::Rgb565: return store(red(5) << 11 | green(6) << 5 | blue(5));
    case ColorFormat::Rgb5A1: return store(red(5) << 11 | green(5) << 6 | blue(5) << 1 | alpha(1));
    case ColorFormat::Rgba4: return store(red(4) << 12 | green(4) << 8 | blue(4) << 4 | alpha(4));
    }
}

} // namespace gpu
