// Which component of a shader's outputs carries which attribute of a vertex.
#pragma once

#include <array>
#include <optional>

#include "gpu/formats/vectors.h"
#include "gpu/register_cache.h"
#include "gpu/registers.h"
#include "gpu/vertex/vertex.h"

namespace gpu {

/// `attribute` counts the enabled output registers, not all of them.
struct OutputSlot {
    u8 attribute = 0, component = 0;
};

/// The three tables below list a vertex's components in this order: position, colour, texture coordinates 0
/// to 2, quaternion, view, w of texture coordinate 0. The position is always present.
using OutputMap = std::array<std::optional<OutputSlot>, vertex_components>;

/// 4 * register + component of an `OutputRecord`, or one of two constants.
using GatherTable = std::array<u8, vertex_components>;
inline constexpr u8 gather_zero = 64, gather_one = 65;

/// Each component's place among the outputs for the hardware renderer, padded to whole vectors.
using OutputMapTable = std::array<i32, 24>;
inline constexpr i32 output_not_mapped = -1, output_not_enabled = -2;

using OutputMapCache = RegisterCache<OutputMapTable, 9>;

OutputMap decode_output_map(const Registers& registers);

/// `mask` has a bit for each enabled output register; 0 enables all.
GatherTable output_gather_table(const OutputMap& map, u16 mask);

/// Moves the enabled registers to the front and clears the others.
OutputRecord compact_outputs(u16 mask, const OutputRecord& record);

ShadedVertex build_shaded_vertex(const GatherTable& table, const OutputRecord& record);

const OutputMapTable& output_map_table(OutputMapCache& cache, const Registers& registers);

} // namespace gpu
