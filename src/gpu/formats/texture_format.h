// The formats in which a title stores textures, and the decoders that turn them into texels of 32 bits: red
// in the lowest byte, alpha in the highest. Pure functions, safe on any thread.
#pragma once

#include <span>
#include <string>

#include "base/frame_vector.h"

namespace gpu {

/// The whole value of a unit's format register. Every value without a name is `Unknown` and decodes to zeros.
enum class TextureFormat : u32 {
    Rgba8,
    Rgb8,
    Rgba5551,
    Rgb565,
    Rgba4,
    La8,
    Hilo8,
    L8,
    A8,
    La4,
    L4,
    A4,
    Etc1,
    Etc1A4
};

std::string texture_format_name(TextureFormat format);
u32 bits_per_texel(TextureFormat format);

/// The bytes that `levels` mip levels take in guest memory.
u64 texture_byte_length(TextureFormat format, u32 width, u32 height, u32 levels);

/// One texel of the level that starts at `bytes`; 0 when it is not wholly inside them.
u32 decode_texel(std::span<const u8> bytes, TextureFormat format, u32 width, u32 x, u32 y);

/// All levels, largest first, each row by row.
base::FrameVector<u32> decode_texture(std::span<const u8> bytes, TextureFormat format, u32 width, u32 height,
                                      u32 levels);

/// Brings `texels`, decoded from `old_bytes`, up to date with `bytes` by decoding only the tiles that differ,
/// and gives their number. Every level must consist of whole tiles.
u64 patch_texture(std::span<u32> texels, std::span<const u8> old_bytes, std::span<const u8> bytes,
                  TextureFormat format, u32 width, u32 height, u32 levels);

} // namespace gpu
