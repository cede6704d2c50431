// The log target that several of the renderer's files write to.
#pragma once

#include "base/log/log.h"

namespace display {

inline constexpr base::Log hardware_log{"morvek_gpu::raster::hardware"};

} // namespace display
