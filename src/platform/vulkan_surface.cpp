/*
 * Gets the Vulkan instance extensions and a window's surface from SDL, and turns its failures into
 * errors.
 */
#include "platform/vulkan_surface.h"

#include <SDL3/SDL_vulkan.h>

#include "platform/sdl.h"

namespace platform {

base::Result<std::span<const char* const>> vulkan_surface_extensions() {
    u32 count = 0;
    const char* const* const names = SDL_Vulkan_GetInstanceExtensions(&count);
    if (!names) return sdl_error();
    return std::span(names, count);
}

base::Result<VkSurfaceKHR> create_vulkan_surface(const Window& window, VkInstance instance) {
    VkSurfaceKHR surface = nullptr;
    // No allocator is passed, so the caller must destroy the surface without one too.
    if (!SDL_Vulkan_CreateSurface(window.handle.get(), instance, nullptr, &surface)) return sdl_error();
    return surface;
}

} // namespace platform
