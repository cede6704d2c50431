// Decoded textures, kept from draw to draw. An entry is trusted without a look at guest memory until a draw
// writes over its bytes or the next command list starts. After that a page watch confirms it, or else a
// comparison of its bytes. When the cache is full, the entries that have not been used for longest are
// removed, one at a time. Emulation thread only; the texels themselves never change and may be read anywhere.
#pragma once

#include <list>
#include <memory>
#include <optional>
#include <span>
#include <unordered_map>
#include <vector>

#include "gpu/formats/texture_format.h"

namespace gpu {

class PackEntry;
struct GpuMemoryView;
struct TexturePack;

/// All levels of a texture, in the order of `decode_texture`.
using Texels = std::shared_ptr<const base::FrameVector<u32>>;

struct TextureKey {
    TextureFormat format{};
    u32 address = 0; ///< virtual
    u32 width = 0, height = 0, levels = 0;

    bool operator==(const TextureKey&) const = default;
};

struct TextureKeyHash {
    size_t operator()(const TextureKey& key) const;
};

struct CachedTexture {
    std::optional<u64> watch_generation;
    std::vector<u8> bytes; ///< what `texels` was decoded from
    Texels texels;
    std::shared_ptr<PackEntry> replacement; ///< null when no pack has a picture for these bytes
    u64 epoch = 0, sequence = 0;            ///< the cache's, when the entry was last known to be current
    std::list<TextureKey>::iterator place;  ///< in the cache's `by_use`
};

/// A colour or depth buffer that the running command list has drawn into, last at `sequence`.
struct RenderWrite {
    u32 address = 0, length = 0;
    u64 sequence = 0;
};

struct TextureCache {
    std::vector<RenderWrite> render_writes;
    std::unordered_map<TextureKey, CachedTexture, TextureKeyHash> entries;
    std::list<TextureKey> by_use; ///< all entries, the one confirmed last at the end
    u64 total_texels = 0;
    u64 write_generation = 0; ///< the view's, when a renderer last bound textures
    u64 epoch = 0, sequence = 0;

    std::shared_ptr<const TexturePack> pack;
    std::vector<u8> hash_scratch;
};

/// Null turns texture packs off. Empties the cache, so that every texture is looked up anew.
void set_texture_pack(TextureCache& cache, std::shared_ptr<const TexturePack> pack);

/// Called at the start of every command list of the live `Gpu`.
void advance_texture_epoch(TextureCache& cache);

void record_render_write(TextureCache& cache, u32 address, u32 length);

/// Null unless the entry can be trusted as it is.
const CachedTexture* find_cached_texture(const TextureCache& cache, const TextureKey& key);

/// The entry for `bytes`: with its own texels, a patched copy of them, or newly decoded ones.
const CachedTexture& texture_for_unit(TextureCache& cache, const TextureKey& key, std::span<const u8> bytes);

/// The entry for what guest memory holds, confirmed in the cheapest way that is certain. The next call may
/// remove it.
const CachedTexture& acquire_texture(TextureCache& cache, GpuMemoryView& view, const TextureKey& key);

} // namespace gpu
