// What became of the fragments of a software draw. Each is counted at the first test that it fails.
#pragma once

#include "base/types.h"

namespace gpu {

struct RasterStats {
    u32 pixels_written = 0;
    u32 depth_failures = 0, stencil_failures = 0, alpha_failures = 0;

    bool operator==(const RasterStats&) const = default;
};

} // namespace gpu
