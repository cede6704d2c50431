// What the frame interpolator has to say about one of the title's pictures.
#pragma once

#include "base/types.h"

namespace gpu {

/// How well the draws of a picture matched those of the picture before it.
struct InterpolationReport {
    u32 draws = 0;
    u32 matched = 0;
    u32 blended = 0;
    /// Matched draws that jumped: for the first time in a while, or again. Many fresh ones mean a cut.
    u32 fresh_rejections = 0;
    u32 repeated_rejections = 0;

    bool operator==(const InterpolationReport&) const = default;
};

} // namespace gpu
