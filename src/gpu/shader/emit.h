// How one invocation of a geometry program builds triangles: `SetEmit` picks a corner, `Emit` fills it.
#pragma once

#include <vector>

#include "gpu/formats/vectors.h"
#include "gpu/shader/program.h"

namespace gpu {

using EmittedTriangle = std::array<OutputRecord, 3>;
using EmittedTriangles = std::vector<EmittedTriangle>;

/// A program that emits in an endless loop would otherwise make 50 MB of triangles an invocation.
inline constexpr size_t max_triangles_per_invocation = 4096;

struct EmitBuffer {
    EmittedTriangles triangles;
    EmittedTriangle staging{};
    u32 vertex = 0;
    bool primitive = false; ///< whether `Emit` completes a triangle
    bool reversed = false;  ///< whether that triangle is wound the other way round
};

void set_emit(EmitBuffer&, const DecodedInstruction&);
void emit_vertex(EmitBuffer&, const OutputRecord&);

/// The second half of `emit_vertex`, for a caller that has filled the corner itself.
void complete_triangle(EmitBuffer&);

} // namespace gpu
