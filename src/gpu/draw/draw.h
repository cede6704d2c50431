// Carries out one draw: on the hardware renderer when there is one and it accepts, else in software, after
// which guest memory or the `DrawQueue` holds the result. Called by the draw kick on the emulation thread.
#pragma once

#include <variant>
#include <vector>

#include "gpu/triangles/primitives.h"
#include "gpu/vertex/input.h"
#include "gpu/vertex/shade_draw.h"

namespace gpu {

struct Gpu;

/// The title's attribute buffers as they lie in guest memory, for a renderer that shades on the host's GPU.
struct GpuInputs {
    const VertexWorkspace& workspace;
    IndexSource source; ///< sequential or a buffer
};

/// Vertices that the `DrawQueue` fetches and shades later. Used only while there is a queue and the geometry
/// stage is off.
struct LocatedInputs {
    const ShaderState& vertex_unit;
    LocatedVertices vertices;
};

/// Triangles that were shaded and assembled ahead of the draw.
struct PreparedDrawResult {
    base::FrameVector<ShadedVertex> vertices;
    AssembledTriangles triangles;
    u64 elements = 0;
};

using DrawInput = std::variant<CpuInputs, GpuInputs, LocatedInputs, PreparedDrawResult>;

/// False only when the renderer refused `GpuInputs`: nothing is drawn, and the caller tries again with
/// `CpuInputs`.
bool draw_primitives(const Registers& registers, GpuMemoryView& view, Gpu& gpu, DrawInput input);

} // namespace gpu
