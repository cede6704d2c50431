// Where a pixel lies in a texture, colour buffer or depth buffer: tiles of 8 by 8 pixels, row after row of
// tiles, the 64 pixels of a tile in Z order.
#pragma once

#include "base/types.h"

namespace gpu {

inline constexpr u32 tile_size = 8;
inline constexpr u32 tile_pixels = tile_size * tile_size;

/// The low three bits of x and y, interleaved.
constexpr u32 index_in_tile(u32 x, u32 y) {
    const auto spread = [](u32 value) { return (value & 1) | (value & 2) << 1 | (value & 4) << 2; };
    return spread(x) | spread(y) << 1;
}

constexpr u64 tiled_pixel_index(u32 x, u32 y, u32 width) {
    return (u64{width / tile_size} * (y / tile_size) + x / tile_size) * tile_pixels + index_in_tile(x, y);
}

} // namespace gpu
