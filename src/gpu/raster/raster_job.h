// One software draw as the fragment code in `lanes/` receives it. That code is built once for each width of
// vectors.
#pragma once

#include <span>

#include "gpu/raster/combiner_program.h"
#include "gpu/raster/raster_stats.h"
#include "gpu/vertex/vertex.h"

namespace gpu {

/// The bytes of a buffer's pixels from `RasterJob::first_pixel` on; null without that buffer.
struct PixelStore {
    u8* bytes = nullptr;
    u32 bytes_per_pixel = 0;
};

/// What has to be computed for a fragment because it can reach the result.
struct FragmentNeeds {
    bool color = false; ///< false when only depth and stencil are drawn
    bool primary = false;
    std::array<bool, 4> texture{};                  ///< the last is the procedural one
    std::array<bool, texture_unit_count> nearest{}; ///< whether single texels may be taken from it
    bool lighting = false;
};

struct RasterJob {
    const AssembledTriangles& triangles;
    const FragmentState& state;
    CombinerProgram combiners;
    FragmentNeeds needs;
    PixelStore color, depth;
    u32 first_pixel = 0, pixel_count = 0; ///< the pixels in `color` and `depth`, in the buffers' order
};

/// Draws, in their order, the triangles whose bits are set in `chosen`, as far as they lie in `limit`.
using RasterizeTriangles = RasterStats(const RasterJob& job, std::span<const u64> chosen,
                                       const PixelRectangle& limit);

RasterizeTriangles rasterize_triangles_sse2, rasterize_triangles_avx2, rasterize_triangles_avx512;

} // namespace gpu
