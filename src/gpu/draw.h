// Carries out one draw: on the hardware renderer when there is one and it accepts, else in software, after
// which guest memory holds the result. Called by the draw kick on the emulation thread.
#pragma once

#include <optional>
#include <span>
#include <variant>
#include <vector>

#include "gpu/raster/primitives.h"
#include "gpu/raster/vertex.h"
#include "gpu/registers.h"
#include "gpu/vectors.h"

struct Gpu;
struct GpuMemoryView;
struct ShaderUnit;
struct VertexWorkspace;

/// Fetched vertices, not yet shaded. `positions` names each element's record; without it they are in element
/// order.
struct CpuInputs {
    const ShaderUnit &vertex_unit, &geometry_unit;
    std::span<const InputRecord> records;
    std::optional<std::span<const u32>> positions;
};

/// The title's attribute buffers as they lie in guest memory, for a renderer that shades on the host's GPU.
struct GpuInputs {
    const ShaderUnit& vertex_unit;
    const VertexWorkspace& workspace;
    IndexSource source; ///< sequential or a buffer
};

/// Shaded and assembled already.
struct PreparedDrawResult {
    std::vector<ShadedVertex> vertices;
    AssembledTriangles triangles;
    u64 elements = 0;
};

using DrawInput = std::variant<CpuInputs, GpuInputs, PreparedDrawResult>;

/// False only when the renderer refused `GpuInputs`: nothing is drawn, and the caller tries again with
/// `CpuInputs`.
bool draw_primitives(const Registers& registers, GpuMemoryView& view, Gpu& gpu, DrawInput input);
