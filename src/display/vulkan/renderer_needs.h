// What the hardware renderer needs of a GPU.
#pragma once

#include <string_view>
#include <vector>

#include "display/vulkan/instance.h"

namespace display {

/// The needs that the GPU does not meet, such as "Vulkan 1.3".
std::vector<std::string_view> unmet_needs(const Instance& instance, VkPhysicalDevice physical);

} // namespace display
