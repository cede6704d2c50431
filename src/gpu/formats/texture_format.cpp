/*
 * Decodes tiled textures into rows of 32-bit texels. A table gives each format its size and a
 * decoder for one whole tile; the public functions look up the format there, walk the mip levels
 * and hand tiles to that decoder. Tiles cut off by the edge of a level or by the end of the bytes
 * go through a padded copy first.
 */
#include "gpu/formats/texture_format.h"

#include <algorithm>
#include <array>

#include <fmt/format.h>

#include "base/bytes.h"
#include "gpu/formats/color_format.h"
#include "gpu/formats/etc1.h"
#include "gpu/formats/tiling.h"

namespace gpu {

namespace {

constexpr u32 grey(u32 luminance, u32 alpha) {
    return pack_color(luminance, luminance, luminance, alpha);
}

/// Nibble k of the bytes, the low one of each first, as 0..255.
u32 nibble(const u8* bytes, u32 k) {
    return 17 * bits(bytes[k / 2], 4 * (k % 2), 4);
}

// Each of these gives texel k of a tile, in a format that stores every texel by itself.
template <ColorFormat format> u32 color_texel(const u8* tile, u32 k) {
    return decode_pixel(format, tile + bytes_per_pixel(format) * k);
}
// Alpha is the lower byte, luminance the upper.
u32 la8_texel(const u8* tile, u32 k) {
    return grey(tile[2 * k + 1], tile[2 * k]);
}
u32 hilo8_texel(const u8* tile, u32 k) {
    return pack_color(tile[2 * k + 1], tile[2 * k], 0, 255);
}
u32 l8_texel(const u8* tile, u32 k) {
    return grey(tile[k], 255);
}
u32 a8_texel(const u8* tile, u32 k) {
    return grey(0, tile[k]);
}
u32 la4_texel(const u8* tile, u32 k) {
    return grey(nibble(tile, 2 * k + 1), nibble(tile, 2 * k));
}
u32 l4_texel(const u8* tile, u32 k) {
    return grey(nibble(tile, k), 255);
}
u32 a4_texel(const u8* tile, u32 k) {
    return grey(0, nibble(tile, k));
}
u32 unknown_texel(const u8*, u32) {
    return 0;
}

/// Decodes one whole tile into rows that lie `stride` texels apart.
using TileDecoder = void(const u8* tile, u32* texels, u32 stride);

// x and y fill different bits of the Z-order index, so their parts can be added: x = 3 gives 5, y
// = 5 gives 34, and the texel is number 39. All 8 by 8 texels are written, so the caller must have
// room for them.
template <u32 texel(const u8*, u32)> void decode_plain_tile(const u8* tile, u32* texels, u32 stride) {
    for (u32 y = 0; y < tile_size; ++y, texels += stride) {
#pragma GCC unroll 8
        for (u32 x = 0; x < tile_size; ++x)
            texels[x] = texel(tile, index_in_tile(0, y) + index_in_tile(x, 0));
    }
}

constexpr u32 etc_side = 4, etc_area = etc_side * etc_side, etc_half_block = 8;

// A tile holds four blocks, left to right and then top to bottom. With alpha, each block has 8
// bytes of alpha nibbles before its 8 bytes of colour. Both run column by column, so k = 6 goes to
// column 1, row 2.
template <bool has_alpha> void decode_etc_tile(const u8* tile, u32* texels, u32 stride) {
    for (u32 block = 0; block < tile_pixels / etc_area; ++block) {
        const u8* bytes = tile + block * (has_alpha ? 2 : 1) * etc_half_block;
        const auto colors = decode_etc1_block(base::load<u64>(has_alpha ? bytes + etc_half_block : bytes));
        u32* corner = texels + etc_side * (block / 2 * stride + block % 2);
        for (u32 k = 0; k < etc_area; ++k) {
            corner[k % etc_side * stride + k / etc_side] =
                has_alpha ? (colors[k] & 0xFFFFFF) | nibble(bytes, k) << 24 : colors[k];
        }
    }
}

struct FormatInfo {
    const char* name;
    u32 bits_per_texel;
    TileDecoder* decode_tile;
    // 16 for the ETC formats, where a texel cannot be decoded without its whole block.
    u32 texels_stored_together = 1;

    u32 tile_bytes() const { return bits_per_texel * tile_pixels / 8; }
    u64 bytes_of(u64 texels) const { return (bits_per_texel * texels + 7) / 8; }
    // Rounds down, so a width of 12 counts as one tile. A width below 8 still counts as one for
    // ETC; for other formats it gives 0, and every row of tiles then starts at tile 0.
    u32 tiles_per_row(u32 width) const {
        return std::max(width / tile_size, texels_stored_together == etc_area ? 1u : 0u);
    }
};

// Indexed by the value of `TextureFormat`, so the order must be that of the enum.
constexpr FormatInfo formats[] = {
    {"Rgba8", 32, decode_plain_tile<color_texel<ColorFormat::Rgba8>>},
    {"Rgb8", 24, decode_plain_tile<color_texel<ColorFormat::Rgb8>>},
    {"Rgba5551", 16, decode_plain_tile<color_texel<ColorFormat::Rgb5A1>>},
    {"Rgb565", 16, decode_plain_tile<color_texel<ColorFormat::Rgb565>>},
    {"Rgba4", 16, decode_plain_tile<color_texel<ColorFormat::Rgba4>>},
    {"La8", 16, decode_plain_tile<la8_texel>},
    {"Hilo8", 16, decode_plain_tile<hilo8_texel>},
    {"L8", 8, decode_plain_tile<l8_texel>},
    {"A8", 8, decode_plain_tile<a8_texel>},
    {"La4", 8, decode_plain_tile<la4_texel>},
    {"L4", 4, decode_plain_tile<l4_texel>},
    {"A4", 4, decode_plain_tile<a4_texel>},
    {"Etc1", 4, decode_etc_tile<false>, etc_area},
    {"Etc1A4", 8, decode_etc_tile<true>, etc_area},
};
constexpr FormatInfo unknown_format{"Unknown", 32, decode_plain_tile<unknown_texel>};

const FormatInfo& format_info(TextureFormat format) {
    const auto code = static_cast<u32>(format);
    return code < std::size(formats) ? formats[code] : unknown_format;
}

using TileTexels = std::array<u32, tile_pixels>;

/// Decodes a tile of which `bytes` may hold only a part. Missing texels are 0.
TileTexels decode_cut_tile(std::span<const u8> bytes, const FormatInfo& info, u64 number) {
    TileTexels texels{};
    const u64 start = number * info.tile_bytes();
    if (start >= bytes.size()) return texels;

    const auto held = static_cast<u32>(std::min<u64>(bytes.size() - start, info.tile_bytes()));
    // As large as the largest tile, 64 texels of 32 bits, so that a decoder can read a whole tile
    // in any format.
    std::array<u8, sizeof(TileTexels)> padded{};
    std::copy_n(&bytes[start], held, padded.begin());
    info.decode_tile(padded.data(), texels.data(), tile_size);

    // Padding can decode to a colour such as opaque black, so texels that lack some of their bytes
    // are cleared. 20 bytes of an Etc1 tile cover 40 texels but only two full blocks, so 32 are
    // kept.
    const u64 whole = align_down(8 * held / info.bits_per_texel, info.texels_stored_together);
    for (u32 k = 0; k < tile_pixels; ++k) {
        if (index_in_tile(k % tile_size, k / tile_size) >= whole) texels[k] = 0;
    }
    return texels;
}

struct Level {
    u32 width, height;
    u64 first_byte, first_texel;

    u64 texel_count() const { return u64{width} * height; }
};

/// Gives the level that would follow the last one, and so the place where the texture ends.
template <class Visit>
Level for_each_level(const FormatInfo& info, u32 width, u32 height, u32 levels, Visit visit) {
    Level level{width, height, 0, 0};
    // Halving rounds down, and a side of 0 ends the chain early: 16 by 8 is followed by 8 by 4, 4
    // by 2 and 2 by 1, but 1 by 0 is not visited.
    for (u32 k = 0; k < levels && level.texel_count() > 0; ++k) {
        visit(level);
        level = {level.width / 2, level.height / 2, level.first_byte + info.bytes_of(level.texel_count()),
                 level.first_texel + level.texel_count()};
    }
    return level;
}

Level end_of_chain(const FormatInfo& info, u32 width, u32 height, u32 levels) {
    return for_each_level(info, width, height, levels, [](const Level&) {});
}

void decode_level(std::span<const u8> bytes, const FormatInfo& info, const Level& level, u32* texels) {
    for (u32 y = 0; y < level.height; y += tile_size) {
        for (u32 x = 0; x < level.width; x += tile_size) {
            const u64 number = u64{y / tile_size} * info.tiles_per_row(level.width) + x / tile_size;
            const u32 columns = std::min(tile_size, level.width - x),
                      rows = std::min(tile_size, level.height - y);
            u32* corner = texels + u64{y} * level.width + x;
            const auto tile = base::slice(bytes, number * info.tile_bytes(), info.tile_bytes());
            // A decoder writes all 64 texels, so it may write straight into the picture only where
            // the tile lies wholly inside the level. Elsewhere it would run into the next rows or
            // past the end.
            if (tile && columns * rows == tile_pixels) {
                info.decode_tile(tile->data(), corner, level.width);
                continue;
            }
            const TileTexels cut = decode_cut_tile(bytes, info, number);
            for (u32 row = 0; row < rows; ++row)
                std::copy_n(&cut[row * tile_size], columns, corner + row * level.width);
        }
    }
}

} // namespace

std::string texture_format_name(TextureFormat format) {
    const FormatInfo& info = format_info(format);
    return &info == &unknown_format ? fmt::format("{}({})", info.name, static_cast<u32>(format)) : info.name;
}

u32 bits_per_texel(TextureFormat format) {
    return format_info(format).bits_per_texel;
}

u64 texture_byte_length(TextureFormat format, u32 width, u32 height, u32 levels) {
    return end_of_chain(format_info(format), width, height, levels).first_byte;
}

// Decodes the whole tile around the texel, numbered as in `decode_level`, so that both give the
// same value.
u32 decode_texel(std::span<const u8> bytes, TextureFormat format, u32 width, u32 x, u32 y) {
    const FormatInfo& info = format_info(format);
    const u64 number = u64{y / tile_size} * info.tiles_per_row(width) + x / tile_size;
    return decode_cut_tile(bytes, info, number)[y % tile_size * tile_size + x % tile_size];
}

base::FrameVector<u32> decode_texture(std::span<const u8> bytes, TextureFormat format, u32 width, u32 height,
                                      u32 levels) {
    const FormatInfo& info = format_info(format);
    base::FrameVector<u32> texels(end_of_chain(info, width, height, levels).first_texel);
    for_each_level(info, width, height, levels, [&](const Level& level) {
        // `subspan` must not start past the end. A level beyond the bytes gets an empty span and
        // comes out as zeros.
        const auto level_bytes = bytes.subspan(std::min<u64>(level.first_byte, bytes.size()));
        decode_level(level_bytes, info, level, &texels[level.first_texel]);
    });
    return texels;
}

u64 patch_texture(std::span<u32> texels, std::span<const u8> old_bytes, std::span<const u8> bytes,
                  TextureFormat format, u32 width, u32 height, u32 levels) {
    const FormatInfo& info = format_info(format);
    u64 patched = 0;
    for_each_level(info, width, height, levels, [&](const Level& level) {
        // Whole tiles are stored in the order of this walk, so `start` just moves on by one tile.
        // Nothing is checked against the spans: both byte spans must hold all levels, and `texels`
        // must have the layout that `decode_texture` gives.
        u64 start = level.first_byte;
        for (u32 y = 0; y < level.height; y += tile_size) {
            for (u32 x = 0; x < level.width; x += tile_size, start += info.tile_bytes()) {
                if (std::memcmp(&bytes[start], &old_bytes[start], info.tile_bytes()) == 0) continue;
                info.decode_tile(&bytes[start], &texels[level.first_texel + u64{y} * level.width + x],
                                 level.width);
                ++patched;
            }
        }
    });
    return patched;
}

} // namespace gpu
