/*
 * Keeps decoded textures and finds out, as cheaply as it can, whether one still matches guest
 * memory. `acquire_texture` first takes an entry confirmed in this epoch that no later render
 * write overlaps, then one whose watched pages are unchanged, and last reads the bytes, which
 * `texture_for_unit` compares with the entry's copy before it patches or decodes. Epoch and
 * sequence number put confirmations and render writes in order. The map, the list `by_use` and
 * `total_texels` describe the same entries and must change together.
 */
#include "gpu/fragment/texture_cache.h"

#include <algorithm>
#include <limits>

#include "gpu/formats/tiling.h"
#include "gpu/memory_view.h"
#include "gpu/pack/hook.h"
#include "memory/memory.h"

namespace gpu {

namespace {

// `max_entries` is for a title that names ever new tiny textures.
constexpr u64 max_texels = 0x4000000;
// Together the limits allow 67,108,864 texels of four bytes, or 256 MiB, in at most 65,536
// entries.
constexpr size_t max_entries = 0x10000;

// Marks the entry as matching memory at this moment. The splice moves its node to the end without
// making a new one, so `place` stays valid and the front is the entry confirmed longest ago.
const CachedTexture& confirm(TextureCache& cache, CachedTexture& entry) {
    entry.epoch = cache.epoch;
    entry.sequence = cache.sequence;
    cache.by_use.splice(cache.by_use.end(), cache.by_use, entry.place);
    return entry;
}

bool is_trusted(const TextureCache& cache, const CachedTexture& entry, u32 address) {
    const auto overwrites = [&](const RenderWrite& write) {
        // Only writes recorded after the entry was confirmed count. Ranges that merely touch do
        // not overlap: a write at 0x1100 leaves 0x100 bytes at 0x1000 alone. The sum is widened so
        // that it cannot wrap at the top of the address space.
        return write.sequence > entry.sequence && write.address < address + entry.bytes.size() &&
               address < u64{write.address} + write.length;
    };
    return entry.epoch == cache.epoch &&
           std::none_of(cache.render_writes.begin(), cache.render_writes.end(), overwrites);
}

// Fails for an entry that was never watched, which sends the caller on to compare the bytes.
bool pages_are_unchanged(const GpuMemoryView& view, const CachedTexture& entry, u32 address) {
    const auto physical = backing_address(view, address);
    return entry.watch_generation && physical &&
           view.memory.pages_unchanged_since(*physical, static_cast<u32>(entry.bytes.size()),
                                             *entry.watch_generation);
}

void let_go(TextureCache& cache, const TextureKey& key) {
    const auto found = cache.entries.find(key);
    if (found == cache.entries.end()) return;
    cache.total_texels -= found->second.texels->size();
    // `key` may refer to this very list node, as it does when `decode_anew` drops the front, so it
    // must not be used after this. The map entry is therefore erased through the iterator.
    cache.by_use.erase(found->second.place);
    cache.entries.erase(found);
}

CachedTexture& with_replacement(TextureCache& cache, const TextureKey& key, CachedTexture& entry) {
    entry.replacement = texture_pack_hook(cache.pack.get(), {entry.bytes, key.format, key.width, key.height},
                                          *entry.texels, cache.hash_scratch);
    return entry;
}

/// Decodes into a new array, since others may still use the old one.
void patch(CachedTexture& entry, const TextureKey& key, std::span<const u8> bytes) {
    auto texels = std::make_shared<base::FrameVector<u32>>(*entry.texels);
    // Needs the old bytes beside the new ones, so `entry.bytes` is replaced only afterwards.
    // `total_texels` is left alone, which relies on the array keeping its size.
    patch_texture(*texels, entry.bytes, bytes, key.format, key.width, key.height, key.levels);
    entry.texels = std::move(texels);
    entry.bytes.assign(bytes.begin(), bytes.end());
}

CachedTexture& decode_anew(TextureCache& cache, const TextureKey& key, std::span<const u8> bytes) {
    auto texels = std::make_shared<const base::FrameVector<u32>>(
        decode_texture(bytes, key.format, key.width, key.height, key.levels));
    // An old entry under this key must go first: `emplace` would not replace it, and its texels
    // would be counted twice.
    let_go(cache, key);
    // Drops the entries confirmed longest ago until the new one fits. A texture above the limit by
    // itself empties the cache and is still stored.
    while (!cache.by_use.empty() &&
           (cache.total_texels + texels->size() > max_texels || cache.entries.size() >= max_entries))
        let_go(cache, cache.by_use.front());

    cache.total_texels += texels->size();
    const auto place = cache.by_use.insert(cache.by_use.end(), key);
    CachedTexture entry{.bytes = {bytes.begin(), bytes.end()}, .texels = std::move(texels), .place = place};
    return cache.entries.emplace(key, std::move(entry)).first->second;
}

const CachedTexture& read_texture(TextureCache& cache, GpuMemoryView& view, const TextureKey& key) {
    const u64 length = texture_byte_length(key.format, key.width, key.height, key.levels);
    if (const auto bytes = direct_view(view, {key.address, length})) {
        const CachedTexture& entry = texture_for_unit(cache, key, *bytes);
        // The entry exists by now, so this finds it and adds nothing.
        cache.entries[key].watch_generation =
            view.memory.watch_pages(*backing_address(view, key.address), static_cast<u32>(length));
        return entry;
    }
    // A temporary copy is enough, since the entry keeps its own copy of the bytes.
    base::FrameVector<u8> bytes(length);
    read_guest_bytes(view, key.address, bytes);
    return texture_for_unit(cache, key, bytes);
}

} // namespace

size_t TextureKeyHash::operator()(const TextureKey& key) const {
    // Packs the width from bit 0, the height from bit 11, the levels from bit 22 and the format
    // from bit 26: 64 by 32 with one level and format 0 gives 0x410040.
    const u64 shape = key.width | key.height << 11 | key.levels << 22 | static_cast<u32>(key.format) << 26;
    return std::hash<u64>{}(shape << 32 | key.address);
}

void set_texture_pack(TextureCache& cache, std::shared_ptr<const TexturePack> pack) {
    // Each entry holds a replacement chosen from the old pack, so all of them go. References to
    // entries end here.
    cache.pack = std::move(pack);
    cache.entries.clear();
    cache.by_use.clear();
    cache.total_texels = 0;
}

void advance_texture_epoch(TextureCache& cache) {
    // Entries from earlier epochs no longer pass `is_trusted`, whatever their sequence, so the
    // records can go and the count can restart. The epoch wraps to 1 and skips 0.
    cache.epoch = cache.epoch == std::numeric_limits<u64>::max() ? 1 : cache.epoch + 1;
    cache.render_writes.clear();
    cache.sequence = 0;
}

void record_render_write(TextureCache& cache, u32 address, u32 length) {
    // Every look-up goes through all records. A list that draws into this many buffers starts a new epoch
    // instead, after which each entry must be confirmed once more.
    constexpr size_t max_render_writes = 256;
    // Comes before the count goes up, because a new epoch sets it back to 0; this write then
    // becomes number 1.
    if (cache.render_writes.size() >= max_render_writes) advance_texture_epoch(cache);

    ++cache.sequence;
    for (RenderWrite& write : cache.render_writes) {
        // Only an exact repeat shares a record. Drawing into one buffer many times thus takes up a
        // single place.
        if (write.address == address && write.length == length) {
            write.sequence = cache.sequence;
            return;
        }
    }
    cache.render_writes.push_back({address, length, cache.sequence});
}

// Does not confirm the entry, so a hit here leaves its place in `by_use` as it was.
const CachedTexture* find_cached_texture(const TextureCache& cache, const TextureKey& key) {
    const auto found = cache.entries.find(key);
    return found != cache.entries.end() && is_trusted(cache, found->second, key.address) ? &found->second
                                                                                         : nullptr;
}

const CachedTexture& texture_for_unit(TextureCache& cache, const TextureKey& key, std::span<const u8> bytes) {
    if (const auto found = cache.entries.find(key); found != cache.entries.end()) {
        CachedTexture& entry = found->second;
        if (std::equal(bytes.begin(), bytes.end(), entry.bytes.begin(), entry.bytes.end()))
            return confirm(cache, entry);
        // Patching needs whole tiles and as many bytes as before; other changes are decoded from
        // scratch. If `tile_size` is a power of two, the combined value is a multiple of it only
        // if both sides are.
        if ((key.width | key.height) % tile_size == 0 && bytes.size() == entry.bytes.size()) {
            patch(entry, key, bytes);
            return confirm(cache, with_replacement(cache, key, entry));
        }
    }
    return confirm(cache, with_replacement(cache, key, decode_anew(cache, key, bytes)));
}

const CachedTexture& acquire_texture(TextureCache& cache, GpuMemoryView& view, const TextureKey& key) {
    if (const CachedTexture* trusted = find_cached_texture(cache, key)) return *trusted;
    // The read is announced before the pages are checked or any bytes are read. A hit above reads
    // no memory and needs no announcement.
    announce_read(view, {key.address, texture_byte_length(key.format, key.width, key.height, key.levels)});
    const auto found = cache.entries.find(key);
    if (found != cache.entries.end() && pages_are_unchanged(view, found->second, key.address))
        return confirm(cache, found->second);
    return read_texture(cache, view, key);
}

} // namespace gpu
