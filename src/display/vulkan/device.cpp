/*
 * Picks a GPU with a graphics queue family and opens a logical device with one queue on it.
 * `pick_device` ranks the GPUs by kind and leaves the final word on each family to its caller.
 * `open_device` then creates the device, and afterwards fills in its properties, function table
 * and queue. The device shares ownership of its instance, which therefore lives at least as long.
 */
#include "display/vulkan/device.h"

namespace display {

namespace {

int score_of(const Instance& instance, VkPhysicalDevice physical) {
    VkPhysicalDeviceProperties properties{};
    instance.vk.vkGetPhysicalDeviceProperties(physical, &properties);
    // The lowest score is 1, so that any kind of GPU beats the starting score of 0 in
    // `pick_device`.
    if (properties.deviceType == VK_PHYSICAL_DEVICE_TYPE_DISCRETE_GPU) return 3;
    return properties.deviceType == VK_PHYSICAL_DEVICE_TYPE_INTEGRATED_GPU ? 2 : 1;
}

} // namespace

Device::~Device() {
    // The handle is null if `open_device` was never called or failed. Otherwise the wait comes
    // first, since Vulkan forbids destroying a device whose queue still has work. The instance is
    // released after this body, as a member.
    if (!handle) return;
    vk.vkDeviceWaitIdle(handle);
    vk.vkDestroyDevice(handle, nullptr);
}

std::vector<VkQueueFamilyProperties> queue_families(const Instance& instance, VkPhysicalDevice physical) {
    u32 count = 0;
    // The first call gives only the count, the second fills the array of that size.
    instance.vk.vkGetPhysicalDeviceQueueFamilyProperties(physical, &count, nullptr);
    std::vector<VkQueueFamilyProperties> families(count);
    instance.vk.vkGetPhysicalDeviceQueueFamilyProperties(physical, &count, families.data());
    return families;
}

std::vector<VkExtensionProperties> device_extensions(const Instance& instance, VkPhysicalDevice physical) {
    return enumerate<VkExtensionProperties>(instance.vk.vkEnumerateDeviceExtensionProperties, physical,
                                            nullptr)
        .value_or({});
}

const char* check_portability_subset(const Instance& instance, VkPhysicalDevice physical) {
    const char* const name = "VK_KHR_portability_subset";
    // The returned pointer is to a literal, so it can go into a list of extensions without being
    // copied.
    return lists_extension(device_extensions(instance, physical), name) ? name : nullptr;
}

std::optional<DeviceChoice> pick_device(const Instance& instance, std::span<const VkPhysicalDevice> listed,
                                        const std::function<bool(DeviceChoice)>& usable) {
    std::optional<DeviceChoice> best;
    int best_score = 0;
    for (const VkPhysicalDevice physical : listed) {
        const int score = score_of(instance, physical);
        const auto families = queue_families(instance, physical);
        // Accepting a family raises `best_score` to this GPU's score, which ends the loop and also
        // keeps later equals out. With scores of 2, 3 and 3, all usable, the second GPU wins.
        // `usable` is not asked about a GPU that could not win.
        for (u32 family = 0; family < families.size() && score > best_score; ++family) {
            if (!(families[family].queueFlags & VK_QUEUE_GRAPHICS_BIT) || !usable({physical, family}))
                continue;
            best = {physical, family};
            best_score = score;
        }
    }
    return best;
}

VkResult open_device(Device& device, std::shared_ptr<Instance> instance, DeviceChoice choice,
                     std::span<const char* const> extensions, const VkPhysicalDeviceFeatures* features,
                     const void* feature_chain) {
    const f32 priority = 1;
    const VkDeviceQueueCreateInfo queue{.sType = VK_STRUCTURE_TYPE_DEVICE_QUEUE_CREATE_INFO,
                                        .queueFamilyIndex = choice.queue_family,
                                        .queueCount = 1,
                                        .pQueuePriorities = &priority};
    // Vulkan takes the basic features from `pEnabledFeatures` or from a
    // `VkPhysicalDeviceFeatures2` in the chain, not both: with such a record in `feature_chain`,
    // `features` must be null.
    const VkDeviceCreateInfo info{.sType = VK_STRUCTURE_TYPE_DEVICE_CREATE_INFO,
                                  .pNext = feature_chain,
                                  .queueCreateInfoCount = 1,
                                  .pQueueCreateInfos = &queue,
                                  .enabledExtensionCount = static_cast<u32>(extensions.size()),
                                  .ppEnabledExtensionNames = extensions.data(),
                                  .pEnabledFeatures = features};
    VkDevice handle = VK_NULL_HANDLE;
    const VkResult result = instance->vk.vkCreateDevice(choice.physical, &info, nullptr, &handle);
    // Nothing in `device` has been set yet, so its destructor has nothing to destroy after a
    // failure.
    if (result != VK_SUCCESS) return result;

    device.handle = handle;
    device.physical = choice.physical;
    device.queue_family = choice.queue_family;
    instance->vk.vkGetPhysicalDeviceProperties(choice.physical, &device.properties);
    instance->vk.vkGetPhysicalDeviceMemoryProperties(choice.physical, &device.memory);
    // volk takes this global function to fill a table.
    vkGetDeviceProcAddr = instance->vk.vkGetDeviceProcAddr;
    // The table must be filled before the queue is fetched through it.
    volkLoadDeviceTable(&device.vk, handle);
    device.vk.vkGetDeviceQueue(handle, choice.queue_family, 0, &device.queue);
    // Moved last, because the calls above still go through `instance`.
    device.instance = std::move(instance);
    return VK_SUCCESS;
}

} // namespace display
