/*
 * Collects reasons why GPUs are idle, from two sources in turn. First it asks Vulkan, through an
 * instance of its own, which devices are listed and what each lacks. If that gives no reason, it
 * names the graphics cards that the system reports, as cards without a Vulkan driver. A failure to
 * load or start Vulkan is no error here and simply leads to the second source.
 */
#include "display/vulkan/idle_gpus.h"

#include <fmt/ranges.h>

#include "base/environment.h"
#include "base/machine.h"
#include "display/vulkan/renderer_needs.h"

namespace display {

namespace {

/// Nothing for a driver that draws on the processor.
std::optional<std::string> reason_of(const Instance& instance, VkPhysicalDevice physical) {
    VkPhysicalDeviceProperties properties{};
    instance.vk.vkGetPhysicalDeviceProperties(physical, &properties);
    if (properties.deviceType == VK_PHYSICAL_DEVICE_TYPE_CPU) return std::nullopt;

    const auto unmet = unmet_needs(instance, physical);
    if (!unmet.empty()) return fmt::format("{} lacks {}", properties.deviceName, fmt::join(unmet, ", "));
    // Reached when no need is unmet, so the cause must lie in starting the device or in the
    // window.
    return fmt::format("{} could not be started, or can't show anything in this window",
                       properties.deviceName);
}

std::vector<std::string> reasons_of_listed_gpus() {
    std::vector<std::string> reasons;
    if (!load_vulkan()) return reasons;
    const auto made = enable_portability_enumeration(
        {.sType = VK_STRUCTURE_TYPE_APPLICATION_INFO, .apiVersion = VK_API_VERSION_1_3}, {});
    if (!made) return reasons;
    // The instance is destroyed on return and its device handles with it, so the reasons are kept
    // as text.
    const Instance& instance = **made;
    const auto listed = enumerate<VkPhysicalDevice>(instance.vk.vkEnumeratePhysicalDevices, instance.handle);
    // A failed listing counts as an empty one.
    for (const VkPhysicalDevice physical : listed.value_or({}))
        if (auto reason = reason_of(instance, physical)) reasons.push_back(std::move(*reason));
    return reasons;
}

} // namespace

std::vector<std::string> reasons_of_idle_gpus() {
    std::vector<std::string> reasons = reasons_of_listed_gpus();
    // Whoever tells Vulkan which drivers to load leaves the others out on purpose.
    if (!reasons.empty() || base::environment_variable("VK_LOADER_DRIVERS_SELECT")) return reasons;
    for (const std::string& card : base::graphics_cards())
        reasons.push_back(fmt::format("the graphics card {} has no Vulkan driver", card));
    return reasons;
}

} // namespace display
