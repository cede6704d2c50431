// The program asks for no layers, so the tests step in between it and the loader, through volk's global
// entries.
#include "support/vulkan.h"

#include <map>

#include <doctest/doctest.h>

#include "base/environment.h"
#include "display/vulkan/owned.h"
#include "support/kept_library.h"

namespace {

// The loader's own entries, kept so that the replacements can call through and the destructor can
// put them back.
PFN_vkCreateInstance loader_create_instance;
PFN_vkGetInstanceProcAddr loader_look_up;
std::map<std::string, PFN_vkVoidFunction> replacements;
// An entry for each live validated instance; one that is left at the end betrays a leak.
std::map<VkInstance, VkDebugUtilsMessengerEXT> messengers;

// Asks the loader itself. Through `look_up`, the destroy function would find its own replacement
// and call itself without end.
#define REAL(instance, name) reinterpret_cast<PFN_##name>(loader_look_up(instance, #name))

// `FAIL_CHECK` records the failure without throwing, since an exception must not pass through the
// layer's C frames. Returning false lets the call that raised the message go on.
VkBool32 fail_test(VkDebugUtilsMessageSeverityFlagBitsEXT, VkDebugUtilsMessageTypeFlagsEXT type,
                   const VkDebugUtilsMessengerCallbackDataEXT* data, void*) {
    // The renderer keeps its images in the general layout by design; that is allowed, and only advised
    // against.
    const std::string message = data->pMessage;
    // The type is a set of bits, so the exemption holds only for a message that is about
    // performance alone.
    if (type != VK_DEBUG_UTILS_MESSAGE_TYPE_PERFORMANCE_BIT_EXT || !message.ends_with("instead of GENERAL."))
        FAIL_CHECK(message);
    return VK_FALSE;
}

constexpr VkDebugUtilsMessengerCreateInfoEXT listener{
    .sType = VK_STRUCTURE_TYPE_DEBUG_UTILS_MESSENGER_CREATE_INFO_EXT,
    .messageSeverity =
        VK_DEBUG_UTILS_MESSAGE_SEVERITY_WARNING_BIT_EXT | VK_DEBUG_UTILS_MESSAGE_SEVERITY_ERROR_BIT_EXT,
    .messageType =
        VK_DEBUG_UTILS_MESSAGE_TYPE_VALIDATION_BIT_EXT | VK_DEBUG_UTILS_MESSAGE_TYPE_PERFORMANCE_BIT_EXT,
    .pfnUserCallback = fail_test};

VkResult create_validated_instance(const VkInstanceCreateInfo* asked, const VkAllocationCallbacks* allocator,
                                   VkInstance* instance) {
    const char* const layer = "VK_LAYER_KHRONOS_validation";
    std::vector<const char*> extensions{VK_EXT_DEBUG_UTILS_EXTENSION_NAME,
                                        VK_EXT_VALIDATION_FEATURES_EXTENSION_NAME};
    std::copy_n(asked->ppEnabledExtensionNames, asked->enabledExtensionCount, std::back_inserter(extensions));
    const VkValidationFeatureEnableEXT enabled = VK_VALIDATION_FEATURE_ENABLE_SYNCHRONIZATION_VALIDATION_EXT;
    // With its cache, the layer would skip shaders that any earlier run has seen.
    const VkValidationFeatureDisableEXT disabled = VK_VALIDATION_FEATURE_DISABLE_SHADER_VALIDATION_CACHE_EXT;
    // `listener` hangs on the chain because a messenger exists only between the creation and the
    // destruction of the instance; this way messages from those two calls are heard too.
    const VkValidationFeaturesEXT features{
        VK_STRUCTURE_TYPE_VALIDATION_FEATURES_EXT, &listener, 1, &enabled, 1, &disabled};
    VkInstanceCreateInfo info = *asked;
    info.pNext = &features;
    info.enabledLayerCount = 1;
    info.ppEnabledLayerNames = &layer;
    info.enabledExtensionCount = static_cast<u32>(extensions.size());
    info.ppEnabledExtensionNames = extensions.data();

    const VkResult result = loader_create_instance(&info, allocator, instance);
    if (result != VK_SUCCESS) return result;
    // The subscript makes the map's entry, and Vulkan writes the messenger into it.
    return REAL(*instance, vkCreateDebugUtilsMessengerEXT)(*instance, &listener, nullptr,
                                                           &messengers[*instance]);
}

void destroy_validated_instance(VkInstance instance, const VkAllocationCallbacks* allocator) {
    // The messenger belongs to the instance and has to go first. `extract` also takes the entry
    // out, which the destructor's check relies on.
    REAL(instance, vkDestroyDebugUtilsMessengerEXT)(instance, messengers.extract(instance).mapped(), nullptr);
    REAL(instance, vkDestroyInstance)(instance, allocator);
}

PFN_vkVoidFunction look_up(VkInstance instance, const char* name) {
    const auto replaced = replacements.find(name);
    return replaced == replacements.end() ? loader_look_up(instance, name) : replaced->second;
}

} // namespace

ValidatedVulkan::ValidatedVulkan() {
    // Loading comes first, for it fills the entries that are saved next; saved earlier, they could
    // be null.
    REQUIRE(display::load_vulkan());
    loader_look_up = std::exchange(vkGetInstanceProcAddr, look_up);
    loader_create_instance = vkCreateInstance;
    // Here only the look-up is swapped: functions can still be replaced, but instances are made as
    // asked.
    if (base::on_windows) return;
    keep_library_loaded("libvulkan_lvp.so");
    keep_library_loaded("libVkLayer_khronos_validation.so");
    // This entry is already loaded and is called without a look-up, so it is swapped by itself.
    vkCreateInstance = create_validated_instance;
    replace_instance_function("vkDestroyInstance", destroy_validated_instance);
}

ValidatedVulkan::~ValidatedVulkan() {
    // A check that throws would end the process here, as destructors don't let exceptions out.
    CHECK_MESSAGE(messengers.empty(), "an instance outlives the test");
    vkCreateInstance = loader_create_instance;
    vkGetInstanceProcAddr = loader_look_up;
    replacements.clear();
}

std::shared_ptr<display::RendererDevice> ValidatedVulkan::open_device() const {
    const auto device = display::open_renderer_device();
    if (!device) FAIL(device.error().message);
    return *device;
}

// The last fake for a name wins. One for `vkDestroyInstance` would displace the function that
// removes messengers.
void ValidatedVulkan::replace(const std::string& name, PFN_vkVoidFunction fake) {
    replacements[name] = fake;
}

void submit_and_wait(const display::Device& device, const std::function<void(VkCommandBuffer)>& record) {
    display::Owned<VkCommandPool> pool;
    REQUIRE(pool.create(device, {.sType = VK_STRUCTURE_TYPE_COMMAND_POOL_CREATE_INFO,
                                 .queueFamilyIndex = device.queue_family}) == VK_SUCCESS);
    const VkCommandBufferAllocateInfo one{.sType = VK_STRUCTURE_TYPE_COMMAND_BUFFER_ALLOCATE_INFO,
                                          .commandPool = *pool,
                                          .commandBufferCount = 1};
    const VkCommandBufferBeginInfo begin{.sType = VK_STRUCTURE_TYPE_COMMAND_BUFFER_BEGIN_INFO};
    VkCommandBuffer commands = VK_NULL_HANDLE;
    device.vk.vkAllocateCommandBuffers(device.handle, &one, &commands);
    device.vk.vkBeginCommandBuffer(commands, &begin);
    record(commands);
    device.vk.vkEndCommandBuffer(commands);
    const VkSubmitInfo batch{
        .sType = VK_STRUCTURE_TYPE_SUBMIT_INFO, .commandBufferCount = 1, .pCommandBuffers = &commands};
    REQUIRE(device.vk.vkQueueSubmit(device.queue, 1, &batch, VK_NULL_HANDLE) == VK_SUCCESS);
    // The pool, and the command buffer with it, is destroyed on return, which Vulkan forbids while
    // the commands are pending.
    device.vk.vkQueueWaitIdle(device.queue);
}
