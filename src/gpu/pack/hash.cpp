/*
 * Hashes a texture in one of two ways. The raw hash runs over the guest's bytes as they are. The
 * upload hash runs over a copy in `scratch`, in plain rows from the last to the first: formats
 * with whole bytes per texel that are listed in `untile` keep their bytes, and the others are
 * decoded to 32-bit texels first.
 */
#include "gpu/pack/hash.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/city_hash.h"
#include "gpu/formats/color_format.h"
#include "gpu/formats/tiling.h"

namespace gpu {

namespace {

/// Calls `put(texel, place)` for each texel: `texel` is its number in the tiled texture, `place` its number
/// in plain rows, the last row first.
void for_each_texel(const GuestTexture& texture, auto put) {
    size_t place = 0;
    // Tests before it decrements, so the unsigned `y` runs from `height - 1` to 0 and a height of
    // 0 gives no rows.
    for (u32 y = texture.height; y-- > 0;) {
        for (u32 x = 0; x < texture.width; ++x) put(tiled_pixel_index(x, y, texture.width), place++);
    }
}

template <size_t texel_size> void untile_unchanged(const GuestTexture& texture, std::vector<u8>& rows) {
    rows.resize(size_t{texture.width} * texture.height * texel_size);
    for_each_texel(texture, [from = texture.bytes.data(), to = rows.data()](size_t texel, size_t place) {
        std::memcpy(to + place * texel_size, from + texel * texel_size, texel_size);
    });
}

void untile_decoded(const GuestTexture& texture, std::vector<u8>& rows) {
    const auto texels = decode_texture(texture.bytes, texture.format, texture.width, texture.height, 1);
    const size_t width = texture.width;
    rows.resize(texels.size() * sizeof(u32));
    // Copies whole rows from the end: of 16x8 texels, the row at 0 comes from 112, the next one,
    // at 16, from 96.
    for (size_t first = 0; first < texels.size(); first += width)
        std::memcpy(&rows[first * sizeof(u32)], &texels[texels.size() - first - width], width * sizeof(u32));
}

void untile(const GuestTexture& texture, std::vector<u8>& rows) {
    switch (texture.format) {
    case TextureFormat::Rgba8: return untile_unchanged<4>(texture, rows);
    case TextureFormat::Rgb8: return untile_unchanged<3>(texture, rows);
    case TextureFormat::Rgba5551:
    case TextureFormat::Rgb565:
    case TextureFormat::Rgba4: return untile_unchanged<2>(texture, rows);
    default: return untile_decoded(texture, rows);
    }
}

} // namespace

std::optional<u64> texture_pack_hash(HashMode mode, const GuestTexture& texture, std::vector<u8>& scratch) {
    if (texture.format > TextureFormat::Etc1A4) return std::nullopt;
    const u64 length = texture_byte_length(texture.format, texture.width, texture.height, 1);
    // Bytes past the first level are cut off, and a texture with fewer bytes is hashed by those it
    // has.
    if (mode == HashMode::raw)
        return base::city_hash64(texture.bytes.first(std::min<u64>(length, texture.bytes.size())));

    // One remainder tests both sides if the tile size is a power of two: with 8, 16 | 12 is 28,
    // which leaves 4. The length is checked because untiling reads all texels of the level.
    if ((texture.width | texture.height) % tile_size != 0 || texture.bytes.size() < length)
        return std::nullopt;
    untile(texture, scratch);
    return base::city_hash64(scratch);
}

} // namespace gpu
