// The words for a Vulkan call that failed. The renderer and the presenter each have their way to name a step.
#pragma once

#include <string>
#include <string_view>

#include <volk.h>

#include "base/result.h"

namespace display {

/// A sentence for the core results, else the enumerant's name, such as "ERROR_OUT_OF_DATE_KHR".
std::string result_text(VkResult result);

/// The renderer's wording: "could not create a fence, ...".
base::Error hw_step_error(std::string_view step, VkResult result);

/// The presenter's wording: "creating a fence: ...". The error's code is the result.
base::Error vk_step_error(std::string_view step, VkResult result);

/// Only VK_SUCCESS passes: `TRY(hw_step("create a fence", fence.create(device, info)));`
inline base::Result<void> hw_step(std::string_view step, VkResult result) {
    if (result == VK_SUCCESS) return {};
    return hw_step_error(step, result);
}

inline base::Result<void> vk_step(std::string_view step, VkResult result) {
    if (result == VK_SUCCESS) return {};
    return vk_step_error(step, result);
}

} // namespace display
