/*
 * Asks the driver about one GPU and names each requirement that it misses. An empty list means
 * that the GPU will do, which is how device_meets_needs reads it.
 */
#include "display/vulkan/renderer_needs.h"

#include "display/vulkan/renderer_device.h"

namespace display {

std::vector<std::string_view> unmet_needs(const Instance& instance, VkPhysicalDevice physical) {
    VkPhysicalDeviceProperties properties{};
    instance.vk.vkGetPhysicalDeviceProperties(physical, &properties);
    VkPhysicalDeviceFeatures features{};
    instance.vk.vkGetPhysicalDeviceFeatures(physical, &features);
    const auto extensions = device_extensions(instance, physical);

    std::vector<std::string_view> unmet;
    if (properties.apiVersion < VK_API_VERSION_1_3) unmet.push_back("Vulkan 1.3");
    if (!features.depthClamp) unmet.push_back("depth clamping");
    if (!lists_extension(extensions, VK_KHR_PUSH_DESCRIPTOR_EXTENSION_NAME))
        unmet.push_back("push descriptors");
    // D32S8 satisfies this too, so it is unmet only when neither format works as a depth
    // attachment.
    if (!pick_depth_format(instance, physical)) unmet.push_back("a D24S8 depth format");
    return unmet;
}

} // namespace display
