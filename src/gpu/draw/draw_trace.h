// The two trace lines of a draw: what was asked for, and what came of it. They cost nothing while tracing is
// off.
#pragma once

#include "gpu/draw/draw.h"
#include "gpu/raster/rasterizer.h"

namespace gpu {

void trace_draw(const Registers& registers, u32 linear_heap_base, const Viewport& viewport, u64 elements);

void trace_draw_result(const Registers& registers, const Viewport& viewport, const FragmentState& state,
                       const PreparedDrawResult& draw, const RasterStats& stats);

} // namespace gpu
