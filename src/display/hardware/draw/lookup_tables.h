// Brings the tables of lighting, procedural textures and fog to the fragment shader. Titles send the same few
// lighting tables again and again, so a batch gets each set of contents only once.
#pragma once

#include "display/hardware/draw/recorded_draw.h"
#include "gpu/draw/hardware_draw_input.h"

namespace display {

/// Laid out as the shader declares it. Only the tables that a draw reads are written.
struct LookupTables {
    std::array<gpu::LightingLuts::Table, gpu::LightingLuts::table_count> lighting;
    gpu::ProctexLuts::Table noise, rgb_map, alpha_map;
    std::array<gpu::Vec4, 256> colors, color_differences;
    std::array<gpu::LutEntry, 128> fog;
};

static_assert(sizeof(LookupTables) == 61440);

class LookupTableUploads {
public:
    LookupTableUploads(const RendererSettings& chosen, Submissions& batches)
        : settings(chosen), submissions(batches) {}

    /// Gives the range to bind. For a draw that reads no table, this is any valid one.
    base::Result<BufferRange> upload_lookup_tables(const gpu::HardwareDrawInput& input);

private:
    static constexpr size_t table_count = gpu::LightingLuts::table_count;

    /// The tables that a draw reads, by their counts of changes.
    struct Sources {
        u32 lighting_mask = 0;
        u64 lighting = 0;
        std::optional<u64> procedural, fog;

        bool operator==(const Sources&) const = default;
    };
    /// The tables that a draw reads, with the lighting tables known by what they hold.
    struct Contents {
        u32 lighting_mask = 0;
        std::array<u64, table_count> lighting{};
        std::optional<u64> procedural, fog;

        bool operator==(const Contents&) const = default;
    };
    struct TableHash {
        std::optional<u64> generation;
        u64 hash = 0;
    };
    struct Upload {
        Contents contents;
        BufferRange range;
    };

    void forget_stale_uploads(u64 gpu_instance);
    Contents contents_of(const Sources& sources, const gpu::LightingLuts& luts);
    base::Result<BufferRange> find_or_upload(const Contents& contents, const gpu::FragmentState& state);

    const RendererSettings& settings;
    Submissions& submissions;

    std::optional<u64> instance_id; ///< of the `Gpu` whose counts of changes these are
    std::array<TableHash, table_count> hashes;

    std::optional<u64> batch;
    std::vector<Upload> uploads;
    Sources last_sources;
    BufferRange last_range;
};

} // namespace display
