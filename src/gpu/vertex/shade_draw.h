// Runs a draw's vertices through the vertex shader and, when that stage is on, the geometry shader. Large
// draws are spread over the work pool; the result does not depend on how. Safe on any thread.
#pragma once

#include <optional>
#include <span>

#include "gpu/registers.h"
#include "gpu/shader/unit.h"
#include "gpu/vertex/input.h"
#include "gpu/vertex/vertex.h"

namespace gpu {

/// Fetched vertices, not yet shaded. `positions` names each element's record; without it they are in element
/// order.
struct CpuInputs {
    const ShaderState &vertex_unit, &geometry_unit;
    std::span<const InputRecord> records;
    std::optional<std::span<const u32>> positions;
};

struct ShadedDraw {
    base::FrameVector<ShadedVertex> vertices;
    std::optional<std::span<const u32>> positions; ///< the inputs' own; none after a geometry shader
};

/// A geometry program can emit thousands of triangles for every input; a draw keeps this many.
inline constexpr size_t max_geometry_triangles = 1 << 18;

ShadedDraw shade_draw_vertices(const Registers& registers, const CpuInputs& inputs);

/// Also fetches the vertices. Only for draws without a geometry stage.
base::FrameVector<ShadedVertex> shade_located_vertices(const Registers& registers, const ShaderState& unit,
                                                       const LocatedVertices& located);

} // namespace gpu
