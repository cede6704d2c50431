// The software path of a draw: finds the buffer rows that its triangles can touch, rasterizes into them and
// leaves the result in guest memory. Emulation thread.
#pragma once

#include "gpu/raster/rasterizer.h"

namespace gpu {

RasterStats draw_in_software(GpuMemoryView& view, const AssembledTriangles& triangles,
                             const FragmentState& state, RasterOptions options = {});

/// The buffers that a draw uses.
std::optional<TiledBuffer> color_buffer_of(const FragmentState& state);
std::optional<TiledBuffer> depth_buffer_of(const FragmentState& state);

/// The two steps of `draw_in_software` before and after rasterizing. The first gives none when the draw can
/// touch no row. Any thread may begin a draw whose buffers don't overlap and lie in VRAM or FCRAM.
std::optional<RasterDraw> begin_software_draw(GpuMemoryView& view, const AssembledTriangles& triangles,
                                              const FragmentState& state);
void end_software_draw(GpuMemoryView& view, RasterDraw& draw);

} // namespace gpu
