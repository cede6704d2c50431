// How the elements of a draw name vertices, and how a topology groups them into triangles.
#pragma once

#include <array>
#include <optional>
#include <span>
#include <variant>
#include <vector>

#include "gpu/registers.h"

namespace gpu {

enum class Topology : u32 { list, strip, fan, geometry };

/// Element k is vertex k; `base` is the guest's number of vertex 0.
struct SequentialIndices {
    u32 base = 0;
    u32 count = 0;
};

/// The guest's index buffer, 16 bits an index when `wide`, else 8. Element k is vertex index[k] - base.
struct BufferIndices {
    bool wide = false;
    u32 base = 0;
    std::span<const u8> bytes;
};

/// Element k is vertex positions[k], or vertex k without the list.
struct ListedIndices {
    std::optional<std::span<const u32>> positions;
};

using IndexSource = std::variant<SequentialIndices, BufferIndices, ListedIndices>;

/// Three vertex numbers a triangle.
struct ExpandedIndices {
    std::span<const u32> indices;
};

/// A source that the host's GPU can draw as it is, as a list or as a strip.
struct PassThroughIndices {
    IndexSource source;
    bool strip = false;
};

using TriangleIndices = std::variant<ExpandedIndices, PassThroughIndices>;

Topology primitive_topology(const Registers& registers);

constexpr u64 triangle_count(Topology topology, u64 elements) {
    if (topology == Topology::strip || topology == Topology::fan) return elements < 3 ? 0 : elements - 2;
    return elements / 3;
}

/// The elements of triangle k. Every triangle of a strip has the winding of the first.
constexpr std::array<u32, 3> triangle_elements(Topology topology, u32 k) {
    if (topology == Topology::strip) return {k + k % 2, k + 1 - k % 2, k + 2};
    if (topology == Topology::fan) return {0, k + 1, k + 2};
    return {3 * k, 3 * k + 1, 3 * k + 2};
}

/// An expanded result points into `scratch`.
TriangleIndices expand_primitive_indices(Topology topology, u64 elements, const IndexSource& source,
                                         std::vector<u32>& scratch);

} // namespace gpu
