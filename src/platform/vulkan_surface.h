// What Vulkan needs to know of the desktop, for a window that was made with `Surface::vulkan`.
#pragma once

#include <span>

#include "platform/window.h"

namespace platform {

/// The instance extensions for this desktop's surfaces. Valid while such a window exists.
base::Result<std::span<const char* const>> vulkan_surface_extensions();

/// The caller destroys it, before the window.
base::Result<VkSurfaceKHR_T*> create_vulkan_surface(const Window& window, VkInstance_T* instance);

} // namespace platform
