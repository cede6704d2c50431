// Draws triangles into buffer rows. Where there is enough to do, the rows are cut into strips of 8, which the
// work pool draws side by side; the bytes are the same on any number of cores and with any width of vectors.
#pragma once

#include <optional>
#include <span>

#include "gpu/fragment/fragment_state.h"
#include "gpu/raster/buffer_rows.h"
#include "gpu/raster/raster_stats.h"
#include "gpu/raster/strip_bins.h"
#include "gpu/vertex/vertex.h"

namespace gpu {

/// How many fragments are worked on at a time.
enum class RasterLanes : u8 { four = 4, eight = 8, sixteen = 16 };

/// The most that this processor can run; it can run the smaller numbers too.
RasterLanes widest_raster_lanes();

/// Changes the time that a draw takes and nothing else.
struct RasterOptions {
    RasterLanes lanes = widest_raster_lanes();
    bool all_cores = true;
};

/// `color` and `depth` must hold the rows that the bins were made for.
struct RasterDraw {
    const AssembledTriangles& triangles;
    const FragmentState& state;
    StripBins bins;
    std::optional<BufferRows> color, depth;
    RasterStats stats; ///< the result
};

/// The result is the same as that of drawing one after the other. The buffers of different draws must be the
/// same or not overlap.
void raster_in_parallel(std::span<RasterDraw> draws, RasterOptions options = {});

} // namespace gpu
