/*
 * Writes a draw's triangles out as vertex numbers when its topology or index source cannot be
 * passed on unchanged.
 */
#include "gpu/triangles/primitives.h"

#include "base/bytes.h"
#include "gpu/registers.h"

namespace gpu {

namespace {

u32 vertex_of(const SequentialIndices&, u32 element) {
    return element;
}

u32 vertex_of(const BufferIndices& buffer, u32 element) {
    // A wide index for element 3 starts at byte 6; a guest index of 105 with base 100 is vertex 5.
    return (buffer.wide ? base::load<u16>(&buffer.bytes[2 * element]) : buffer.bytes[element]) - buffer.base;
}

u32 vertex_of(const ListedIndices& listed, u32 element) {
    return listed.positions ? (*listed.positions)[element] : element;
}

} // namespace

Topology primitive_topology(const Registers& registers) {
    // Two bits give 0 to 3, so the value is always one of the enumerators.
    return static_cast<Topology>(bits(registers[reg::primitive_config], 8, 2));
}

TriangleIndices expand_primitive_indices(Topology topology, u64 elements, const IndexSource& source,
                                         std::vector<u32>& scratch) {
    // The geometry topology passes as a list, since its triangles are grouped by threes too.
    if (topology != Topology::fan && !std::holds_alternative<ListedIndices>(source))
        return PassThroughIndices{source, topology == Topology::strip};

    scratch.clear();
    const auto expand = [&](const auto& indices) {
        for (u32 k = 0; k < triangle_count(topology, elements); ++k) {
            for (const u32 element : triangle_elements(topology, k))
                scratch.push_back(vertex_of(indices, element));
        }
    };
    std::visit(expand, source);
    return ExpandedIndices{scratch};
}

} // namespace gpu
