// A window's surface, and a device that can present to it.
#pragma once

#include "display/vulkan/renderer_device.h"
#include "platform/window.h"

namespace display {

struct WindowDevice {
    std::shared_ptr<Instance> instance;
    VkSurfaceKHR surface = VK_NULL_HANDLE;
    std::shared_ptr<Device> device;
    /// `device` as the hardware renderer takes it; null when that cannot draw on it.
    std::shared_ptr<RendererDevice> shared;

    WindowDevice() = default;
    WindowDevice(const WindowDevice&) = delete;
    ~WindowDevice();

    /// `load_vulkan` must have been called before.
    base::Result<void> open(const platform::Window& window);

    /// Replaces a lost surface, which must have no swapchain any more. Fails when the device cannot present
    /// to the new one.
    base::Result<void> renew_surface(const platform::Window& window);

private:
    base::Result<void> create_surface(const platform::Window& window);
    void destroy_surface();
};

} // namespace display
