// Runs a shader unit over the records of a draw, on the fastest executor that fits. Any number of threads may
// call at once for different chunks of one draw. A unit that was not prepared is decoded for the call.
#pragma once

#include <span>
#include <vector>

#include "gpu/shader/emit.h"
#include "gpu/shader/output_sink.h"
#include "gpu/shader/unit.h"

namespace gpu {

/// Registers that the program does not write are zero.
void shade_vertices(const ShaderUnit&, std::span<const InputRecord>, const OutputSink&);

/// For each input, the triangles that its invocation emits.
std::vector<EmittedTriangles> run_geometry_shader(const ShaderUnit&, std::span<const InputRecord>);

} // namespace gpu
