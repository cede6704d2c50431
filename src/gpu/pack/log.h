// The log target of texture packs and dumps.
#pragma once

#include "base/log/log.h"

namespace gpu {

inline constexpr base::Log pack_log{"morvek_gpu::pack"};

} // namespace gpu
