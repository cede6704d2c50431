// One instant of the console's sound, as the DSP hands it to the front end.
#pragma once

#include <vector>

#include "base/types.h"

namespace core {

struct StereoSample {
    i16 left = 0, right = 0;

    bool operator==(const StereoSample&) const = default;
};

/// The samples that wait to be heard, the oldest first. The front end takes all of them after each video
/// frame; when nobody does, only the last second is kept.
using HostSampleBuffer = std::vector<StereoSample>;

} // namespace core
