// A second rasterizer, as plain as can be: one pixel at a time, straight from the register words, with none
// of the real one's decoders, batches or short cuts. Tests hold the real one to its bytes, and the benchmark
// to its speed.
#pragma once

#include <span>

#include "gpu/gpu.h"
#include "gpu/raster/rasterizer.h"

/// All buffers and textures must lie in `vram`, and the buffers must be whole tiles.
gpu::RasterStats draw_plainly(const gpu::Gpu& gpu, std::span<u8> vram, const gpu::DrawArea& area,
                              const gpu::AssembledTriangles& triangles);
