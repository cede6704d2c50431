// The two hashes by which texture packs name a texture. Both are fixed by the packs that exist. Pure
// functions, safe on any thread.
#pragma once

#include <optional>

#include "gpu/formats/texture_format.h"

namespace gpu {

enum class HashMode : u8 {
    raw,    ///< of the bytes as they lie in guest memory
    upload, ///< of the texels in rows, the last row first
};

/// `bytes` may go on with further levels, which don't count.
struct GuestTexture {
    std::span<const u8> bytes;
    TextureFormat format{};
    u32 width = 0, height = 0;
};

/// None for an unknown format. There is no upload hash either if the texture does not consist of whole tiles.
/// `scratch` only spares an allocation.
std::optional<u64> texture_pack_hash(HashMode mode, const GuestTexture& texture, std::vector<u8>& scratch);

} // namespace gpu
