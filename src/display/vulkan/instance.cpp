/*
 * Loads the Vulkan library and makes instances, each with a function table filled for its own
 * handle. `load_vulkan` must have succeeded first, because the global functions used to create an
 * instance are set there.
 */
#include "display/vulkan/instance.h"

#include <algorithm>

#include "base/environment.h"

namespace display {

Instance::~Instance() {
    if (handle) vk.vkDestroyInstance(handle, nullptr);
}

base::Result<void> load_vulkan() {
    // The static runs `volkInitialize` once and keeps its result, so a failure is not tried again
    // either.
    static const bool loaded = volkInitialize() == VK_SUCCESS;
    if (loaded) return {};
    return base::fail("{} could not be loaded", base::on_windows ? "vulkan-1.dll" : "libvulkan.so.1");
}

base::Result<std::shared_ptr<Instance>, VkResult>
enable_portability_enumeration(const VkApplicationInfo& application,
                               std::span<const char* const> extensions) {
    // If the extensions cannot be listed, the instance is made without the portability one.
    const auto offered =
        enumerate<VkExtensionProperties>(vkEnumerateInstanceExtensionProperties, nullptr).value_or({});
    std::vector<const char*> names(extensions.begin(), extensions.end());
    VkInstanceCreateFlags flags = 0;
    if (lists_extension(offered, VK_KHR_PORTABILITY_ENUMERATION_EXTENSION_NAME)) {
        names.push_back(VK_KHR_PORTABILITY_ENUMERATION_EXTENSION_NAME);
        // The flag is valid only with the extension enabled, so the two are set together.
        flags = VK_INSTANCE_CREATE_ENUMERATE_PORTABILITY_BIT_KHR;
    }

    const VkInstanceCreateInfo info{.sType = VK_STRUCTURE_TYPE_INSTANCE_CREATE_INFO,
                                    .flags = flags,
                                    .pApplicationInfo = &application,
                                    .enabledExtensionCount = static_cast<u32>(names.size()),
                                    .ppEnabledExtensionNames = names.data()};
    VkInstance handle = VK_NULL_HANDLE;
    if (const VkResult result = vkCreateInstance(&info, nullptr, &handle); result != VK_SUCCESS)
        return result;

    auto instance = std::make_shared<Instance>();
    instance->handle = handle;
// Expands to one assignment for each name in the list. The lookup uses this instance's handle, so
// a second instance does not disturb the table.
#define MORVEK_LOAD(name)                                                                                    \
    instance->vk.name = reinterpret_cast<PFN_##name>(vkGetInstanceProcAddr(handle, #name));
    MORVEK_INSTANCE_FUNCTIONS(MORVEK_LOAD)
#undef MORVEK_LOAD
    return instance;
}

bool lists_extension(std::span<const VkExtensionProperties> extensions, std::string_view name) {
    // Comparing with a `string_view` compares the characters, not the addresses.
    return std::ranges::any_of(extensions, [&](const auto& listed) { return listed.extensionName == name; });
}

} // namespace display
