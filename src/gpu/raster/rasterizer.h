// Draws the triangles of one draw into buffer rows. Large draws are cut into strips of 8 rows, which the work
// pool draws side by side; the bytes are the same on any number of cores and with any width of vectors.
#pragma once

#include "gpu/fragment/fragment_state.h"
#include "gpu/raster/buffer_rows.h"
#include "gpu/raster/raster_stats.h"
#include "gpu/vertex/vertex.h"

/// How many fragments are worked on at a time.
enum class RasterLanes : u8 { four = 4, eight = 8, sixteen = 16 };

/// What this processor can run; it can run the narrower ones too.
RasterLanes widest_raster_lanes();

/// Changes the time that a draw takes and nothing else.
struct RasterOptions {
    RasterLanes lanes = widest_raster_lanes();
    bool all_cores = true;
};

/// Touches only `rows`, which `colour` and `depth` must hold; either may be null. Adds to `stats`.
void raster_in_parallel(BufferRows* colour, BufferRows* depth, const AssembledTriangles& triangles,
                        RowRange rows, const FragmentState& state, RasterStats& stats,
                        RasterOptions options = {});
