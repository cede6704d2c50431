// The log target of everything that draws.
#pragma once

#include "base/log/log.h"

inline constexpr base::Log raster_log{"morvek_gpu::raster"};
