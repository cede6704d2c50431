// One draw as the hardware renderer receives it. Everything is lent for the time of the call.
#pragma once

#include "gpu/draw/draw.h"
#include "gpu/fragment/fragment_state.h"
#include "gpu/vertex/output_map.h"

namespace gpu {

/// Vertices that the host's GPU is to shade, clip and cull.
struct GpuShadedVertices {
    const ShaderUnit& vertex_unit;
    std::variant<std::span<const InputRecord>, const VertexWorkspace*> inputs;
    u64 elements = 0;
    TriangleIndices triangles;
    const OutputMapTable& output_map;
    Viewport viewport;
    u32 cull_mode = 0;
};

struct HardwareDrawInput {
    std::variant<GpuShadedVertices, const AssembledTriangles*> vertices;
    const Registers& registers;
    const FragmentState& fragments;
    const SurfaceBindings& surfaces; ///< for each texture unit
    u64 instance_id = 0;             ///< of the `Gpu` whose tables `fragments` points to
};

} // namespace gpu
