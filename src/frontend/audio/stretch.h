// Makes sound last longer at the same pitch when the console delivers it more slowly than the device plays
// it, and shorter when too much is waiting. It cuts out overlapping segments where they continue each other
// best. For the main thread only.
#pragma once

#include <array>
#include <optional>
#include <vector>

#include "base/types.h"

namespace frontend {

/// One instant of sound, from -1 to 1.
struct StereoFrame {
    f32 left = 0, right = 0;

    bool operator==(const StereoFrame&) const = default;
};

struct TimeStretcher {
    /// Frames made from one segment, which is twice as long.
    static constexpr size_t step = 256;

    /// Sound that is not used up yet.
    std::vector<StereoFrame> input;
    /// Where in `input` the next segment would start without a search, and where the last one did.
    f64 position = 0;
    std::optional<size_t> previous;
    /// The last segment's second half, faded out: the next one is laid over it.
    std::array<StereoFrame, step> tail{};
    /// From 0.8 to 2; at 1 the sound passes unchanged.
    f64 ratio = 1;
};

/// Eases the ratio towards what the device needs, with `queued` frames left to play.
void steer_ratio(TimeStretcher& stretcher, size_t queued, size_t usual_level);

/// Appends to `output` all that the input allows.
void stretch(TimeStretcher& stretcher, std::vector<StereoFrame>& output);

} // namespace frontend
