// A logical device with its one queue, and how its GPU is chosen. Every call goes through the device's own
// table, `device.vk.vkCmdDraw(...)`, in which a test may replace entries. Only the main thread uses the
// queue.
#pragma once

#include <functional>
#include <optional>

#include "display/vulkan/instance.h"

namespace display {

/// A GPU and the queue family that is used on it.
struct DeviceChoice {
    VkPhysicalDevice physical = VK_NULL_HANDLE;
    u32 queue_family = 0;
};

/// It must outlive every object that was made on it.
struct Device {
    std::shared_ptr<Instance> instance;
    VkPhysicalDevice physical = VK_NULL_HANDLE;
    VkPhysicalDeviceProperties properties{};
    VkPhysicalDeviceMemoryProperties memory{};
    VkDevice handle = VK_NULL_HANDLE;
    VolkDeviceTable vk{};
    VkQueue queue = VK_NULL_HANDLE;
    u32 queue_family = 0;

    Device() = default;
    Device(const Device&) = delete;
    /// Waits until the device is idle.
    ~Device();

    std::string_view name() const { return properties.deviceName; }
};

std::vector<VkQueueFamilyProperties> queue_families(const Instance& instance, VkPhysicalDevice physical);

/// Empty when they cannot be listed.
std::vector<VkExtensionProperties> device_extensions(const Instance& instance, VkPhysicalDevice physical);

/// The name of the portability subset's extension if the GPU lists it: then a device must enable it. Else
/// null.
const char* check_portability_subset(const Instance& instance, VkPhysicalDevice physical);

/// Of the GPUs with a graphics family that is `usable`: a discrete one before an integrated one before any
/// other, and among equals the first.
std::optional<DeviceChoice> pick_device(const Instance& instance, std::span<const VkPhysicalDevice> listed,
                                        const std::function<bool(DeviceChoice)>& usable);

/// Fills a new `device`. `feature_chain` is a chain of Vulkan's feature records.
VkResult open_device(Device& device, std::shared_ptr<Instance> instance, DeviceChoice choice,
                     std::span<const char* const> extensions,
                     const VkPhysicalDeviceFeatures* features = nullptr, const void* feature_chain = nullptr);

} // namespace display
