// A window's surface, and a device that can present to it.
#pragma once

#include "display/vulkan/renderer_device.h"
#include "platform/window.h"

namespace display {

struct WindowDevice {
    std::shared_ptr<Instance> instance;
    VkSurfaceKHR surface = VK_NULL_HANDLE;
    std::shared_ptr<Device> device;
    /// The same device, if the hardware renderer can draw on it too.
    std::shared_ptr<RendererDevice> shared;

    WindowDevice() = default;
    WindowDevice(const WindowDevice&) = delete;
    ~WindowDevice();

    /// After `load_vulkan`.
    base::Result<void> open(const platform::Window& window);
};

} // namespace display
