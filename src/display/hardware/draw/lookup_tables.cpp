/*
 * Finds or makes the range of the upload ring that holds a draw's lookup tables. A draw whose
 * change counts equal the last draw's gets the last range at once. Otherwise the lighting tables
 * are hashed, and the batch's earlier uploads are searched for equal contents before anything is
 * written. All ranges are forgotten when the batch or the `Gpu` changes.
 */
#include "display/hardware/draw/lookup_tables.h"

#include <bit>
#include <cstddef>

#include "base/bytes.h"

namespace display {

namespace {

u64 hash_of(const gpu::LightingLuts::Table& table) {
    using Block = std::array<u32, gpu::state_block_words>;
    // Each block's hash seeds the next, so the order of blocks counts. The cast compiles only if a
    // table is a whole number of blocks.
    u64 hash = 0;
    for (const Block& block : std::bit_cast<std::array<Block, sizeof table / sizeof(Block)>>(table))
        hash = gpu::hash_state_block(hash, block);
    return hash;
}

void write_tables(u8* block, u32 lighting_mask, const gpu::FragmentState& state) {
    const auto& lighting = state.lighting_luts->tables;
    for (u32 table = 0; table < lighting.size(); ++table) {
        // Tables outside the mask keep whatever the ring held. The mask is part of `Contents`, so
        // a range is shared only by draws that read the same tables.
        if (bit(lighting_mask, table))
            std::memcpy(block + table * sizeof lighting[0], &lighting[table], sizeof lighting[0]);
    }
    if (state.procedural) {
        const gpu::ProctexLuts& luts = *state.proctex_luts;
        base::store(block + offsetof(LookupTables, noise), luts.noise);
        base::store(block + offsetof(LookupTables, rgb_map), luts.rgb_map);
        base::store(block + offsetof(LookupTables, alpha_map), luts.alpha_map);
        base::store(block + offsetof(LookupTables, colors), luts.colors);
        base::store(block + offsetof(LookupTables, color_differences), luts.color_differences);
    }
    if (state.fog) base::store(block + offsetof(LookupTables, fog), state.fog_lut->entries);
}

} // namespace

base::Result<BufferRange> LookupTableUploads::upload_lookup_tables(const gpu::HardwareDrawInput& input) {
    // This comes first because `last_range` may belong to an earlier batch.
    forget_stale_uploads(input.instance_id);
    const gpu::FragmentState& state = input.fragments;
    Sources sources;
    if (state.lighting) sources.lighting_mask = lighting_key(*state.lighting);
    if (sources.lighting_mask != 0) sources.lighting = state.lighting_luts->changes;
    if (state.procedural) sources.procedural = state.proctex_luts->changes;
    if (state.fog) sources.fog = state.fog_lut->changes;
    if (sources == Sources{} || sources == last_sources) return last_range;

    const auto range = find_or_upload(contents_of(sources, *state.lighting_luts), state);
    TRY(range);
    // Set only after success, so that the next draw tries again after a failed upload.
    last_sources = sources;
    return last_range = *range;
}

void LookupTableUploads::forget_stale_uploads(u64 gpu_instance) {
    if (instance_id == gpu_instance && batch == submissions.serial()) return;
    // Hashes outlive a batch, since the generations still identify the tables. Another `Gpu` has
    // its own counts, where an equal number can mean other contents.
    if (instance_id != gpu_instance) hashes = {};
    instance_id = gpu_instance;
    batch = submissions.serial();
    uploads.clear();
    last_sources = {};
    last_range = {submissions.ring().buffer(), 0, sizeof(LookupTables)};
}

LookupTableUploads::Contents LookupTableUploads::contents_of(const Sources& sources,
                                                             const gpu::LightingLuts& luts) {
    Contents contents{
        .lighting_mask = sources.lighting_mask, .procedural = sources.procedural, .fog = sources.fog};
    for (u32 table = 0; table < table_count; ++table) {
        if (!bit(sources.lighting_mask, table)) continue;
        // An empty generation differs from every count, so a table is hashed on first use and then
        // only after a change.
        if (hashes[table].generation != luts.generations[table])
            hashes[table] = {luts.generations[table], hash_of(luts.tables[table])};
        contents.lighting[table] = hashes[table].hash;
    }
    return contents;
}

base::Result<BufferRange> LookupTableUploads::find_or_upload(const Contents& contents,
                                                             const gpu::FragmentState& state) {
    // If a title switches a lighting table from A to B and back to A, its generation is new but
    // its hash is the first one again, so the first upload serves.
    if (const auto known = std::ranges::find(uploads, contents, &Upload::contents); known != uploads.end())
        return known->range;
    const auto space = submissions.ring().reserve(sizeof(LookupTables), settings.storage_alignment);
    TRY(space);
    write_tables(space->bytes.data(), contents.lighting_mask, state);
    uploads.push_back({contents, range_of(*space)});
    return uploads.back().range;
}

} // namespace display
