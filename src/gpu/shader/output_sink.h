// How a vertex shader's results are handed on: a few records at a time, while they are still in the cache.
#pragma once

#include <functional>
#include <span>

#include "gpu/formats/vectors.h"

namespace gpu {

/// Gets one record for each input, in their order. The records are gone when it returns.
using OutputSink = std::function<void(std::span<const OutputRecord>)>;

} // namespace gpu
