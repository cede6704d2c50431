/*
 * Names the log for Vulkan messages, one constant for every includer.
 */
#pragma once

#include "base/log/log.h"

namespace display {

inline constexpr base::Log vulkan_log{"morvek_gpu::backend::vulkan"};

} // namespace display
