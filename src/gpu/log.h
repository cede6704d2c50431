// The log targets that several of the GPU's files write to.
#pragma once

#include "base/log/log.h"

namespace gpu {

inline constexpr base::Log gpu_log{"morvek_gpu"};
inline constexpr base::Log raster_log{"morvek_gpu::raster"};
inline constexpr base::Log shader_log{"morvek_gpu::shader"};
inline constexpr base::Log jit_log{"morvek_gpu::shader::jit"};

/// At trace level, shaders run one at a time and report the first NaN that each makes.
inline constexpr base::Log nan_log{"morvek_gpu::shader::nan"};

} // namespace gpu
