// The tables that shape lighting, fog and procedural textures. Command lists fill them through data ports.
// Each counts its changes: whoever derives something from a table compares that count instead of all entries.
#pragma once

#include "gpu/formats/vectors.h"

namespace gpu {

struct LutEntry {
    f32 value = 0;
    f32 difference = 0; ///< the step to the next entry
};

struct LightingLuts {
    static constexpr u32 table_count = 24;
    using Table = std::array<LutEntry, 256>;

    std::array<Table, table_count> tables{};
    u64 changes = 0;

    /// For each table, `changes` after the last write that changed it.
    std::array<u64, table_count> generations{};
};

struct ProctexLuts {
    using Table = std::array<LutEntry, 128>;

    Table noise{};
    Table rgb_map{};
    Table alpha_map{};
    std::array<Vec4, 256> colors{}; ///< channels from 0 to 255
    std::array<Vec4, 256> color_differences{};
    u64 changes = 0;
};

struct FogLut {
    std::array<LutEntry, 128> entries{};
    u64 changes = 0;
};

} // namespace gpu
