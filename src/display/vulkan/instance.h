// The Vulkan loader and an instance of it. The program may have two at once, the presenter's and the
// renderer's, so each has its own function table: no code outside this module calls volk's global functions.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "display/vulkan/step.h"

#define MORVEK_INSTANCE_FUNCTIONS(X)                                                                         \
    X(vkCreateDevice)                                                                                        \
    X(vkDestroyInstance)                                                                                     \
    X(vkDestroySurfaceKHR)                                                                                   \
    X(vkEnumerateDeviceExtensionProperties)                                                                  \
    X(vkEnumeratePhysicalDevices)                                                                            \
    X(vkGetDeviceProcAddr)                                                                                   \
    X(vkGetPhysicalDeviceFeatures)                                                                           \
    X(vkGetPhysicalDeviceFeatures2)                                                                          \
    X(vkGetPhysicalDeviceFormatProperties)                                                                   \
    X(vkGetPhysicalDeviceMemoryProperties)                                                                   \
    X(vkGetPhysicalDeviceProperties)                                                                         \
    X(vkGetPhysicalDeviceQueueFamilyProperties)                                                              \
    X(vkGetPhysicalDeviceSurfaceCapabilitiesKHR)                                                             \
    X(vkGetPhysicalDeviceSurfaceFormatsKHR)                                                                  \
    X(vkGetPhysicalDeviceSurfacePresentModesKHR)                                                             \
    X(vkGetPhysicalDeviceSurfaceSupportKHR)

namespace display {

/// Functions of an extension that is not enabled are null.
struct InstanceFunctions {
#define MORVEK_DECLARE(name) PFN_##name name = nullptr;
    MORVEK_INSTANCE_FUNCTIONS(MORVEK_DECLARE)
#undef MORVEK_DECLARE
};

struct Instance {
    VkInstance handle = VK_NULL_HANDLE;
    InstanceFunctions vk;

    Instance() = default;
    Instance(const Instance&) = delete;
    ~Instance();
};

/// Finds the system's Vulkan library, which then stays loaded. Main thread only, as is all of this module.
base::Result<void> load_vulkan();

/// After `load_vulkan`. The instance also lists drivers that run on top of another API, where the loader can.
base::Result<std::shared_ptr<Instance>, VkResult>
enable_portability_enumeration(const VkApplicationInfo& application, std::span<const char* const> extensions);

/// Gives what `list` lists, one of Vulkan's functions whose last two arguments are a count and an array.
template <class Item, class Function, class... Args>
base::Result<std::vector<Item>, VkResult> enumerate(Function list, Args... args) {
    while (true) {
        u32 count = 0;
        if (const VkResult counted = list(args..., &count, nullptr); counted != VK_SUCCESS) return counted;
        std::vector<Item> items(count);
        const VkResult listed = list(args..., &count, items.data());
        if (listed == VK_INCOMPLETE) continue;
        if (listed != VK_SUCCESS) return listed;
        items.resize(count);
        return items;
    }
}

bool lists_extension(std::span<const VkExtensionProperties> extensions, std::string_view name);

} // namespace display
