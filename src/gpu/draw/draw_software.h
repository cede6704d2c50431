// The software path of a draw: finds the buffer rows that its triangles can touch, rasterizes into them and
// leaves the result in guest memory. Emulation thread.
#pragma once

#include "gpu/raster/rasterizer.h"

RasterStats draw_in_software(GpuMemoryView& view, const AssembledTriangles& triangles,
                             const FragmentState& state, RasterOptions options = {});
