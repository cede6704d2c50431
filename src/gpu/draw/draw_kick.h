// Starts the draws that a command list asks for: gathers their vertices and hands them to `draw_primitives`.
#pragma once

#include "gpu/gpu.h"

namespace gpu {

/// A draw of more vertices is dropped whole.
inline constexpr u32 max_draw_vertices = 65536;

/// Draws from the attribute buffers, through the index buffer when `indexed`.
void draw(Gpu&, GpuMemoryView&, bool indexed);

/// Draws and empties `immediate_vertices`; nothing happens when there are none.
void draw_immediate_vertices(Gpu&, GpuMemoryView&);

} // namespace gpu
