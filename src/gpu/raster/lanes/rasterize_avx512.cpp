/*
 * Gives the rasterizer built for sixteen lanes a name of its own and passes the arguments on
 * unchanged.
 */
#include "gpu/raster/lanes/coverage.h"

namespace gpu {

static_assert(lane_count == 16, "the build gives this file its instruction set");

RasterStats rasterize_triangles_avx512(const RasterJob& job, std::span<const u64> chosen,
                                       const PixelRectangle& limit) {
    return rasterize_triangles(job, chosen, limit);
}

} // namespace gpu
