/*
 * Ties a window to a Vulkan device that can present to it. `open` goes from instance to surface to
 * device, because a device can only be chosen once there is a surface to ask it about. It first
 * tries for a device that the hardware renderer can use too, and falls back to a plain one for
 * presenting alone. `renew_surface` later changes just the surface and keeps the instance and the
 * device.
 */
#include "display/vulkan/present/window_device.h"

#include "base/environment.h"
#include "display/vulkan/present/log.h"
#include "platform/vulkan_surface.h"

namespace display {

namespace {

base::Result<std::shared_ptr<Instance>> create_instance() {
    const auto extensions = platform::vulkan_surface_extensions();
    if (!extensions) return base::fail("no window handle: {}", extensions.error());
    const auto instance =
        enable_portability_enumeration({.sType = VK_STRUCTURE_TYPE_APPLICATION_INFO,
                                        .pApplicationName = "Morvek",
                                        .applicationVersion = VK_MAKE_API_VERSION(0, 0, 1, 0),
                                        .pEngineName = "Morvek",
                                        .apiVersion = VK_API_VERSION_1_3},
                                       *extensions);
    if (!instance) return vk_step_error("creating the instance", instance.error());
    return *instance;
}

// A query that fails counts as a no, so the candidate is passed over instead of ending the search.
bool can_present(const Instance& instance, DeviceChoice device, VkSurfaceKHR surface) {
    VkBool32 supported = VK_FALSE;
    const VkResult asked = instance.vk.vkGetPhysicalDeviceSurfaceSupportKHR(
        device.physical, device.queue_family, surface, &supported);
    return asked == VK_SUCCESS && supported;
}

// Only presenting counts here, not what the renderer needs, so the chosen GPU may turn out unfit
// for sharing.
base::Result<DeviceChoice> pick_present_device(const Instance& instance, VkSurfaceKHR surface) {
    const auto listed = enumerate<VkPhysicalDevice>(instance.vk.vkEnumeratePhysicalDevices, instance.handle);
    if (!listed) return vk_step_error("enumerating devices", listed.error());
    const auto choice = pick_device(
        instance, *listed, [&](DeviceChoice candidate) { return can_present(instance, candidate, surface); });
    if (!choice) return base::fail("no Vulkan device can present to this window");
    return *choice;
}

// Null is not an error, it sends `open` on to create_own_device. Only a failed creation is logged;
// a set MORVEK_COPY_SCREENS or an unsuitable GPU gives null silently.
std::shared_ptr<RendererDevice> create_shared_device(const std::shared_ptr<Instance>& instance,
                                                     DeviceChoice choice) {
    if (base::environment_variable("MORVEK_COPY_SCREENS") || !device_is_suitable(*instance, choice))
        return nullptr;
    const auto device = create_renderer_device(instance, choice, std::array{VK_KHR_SWAPCHAIN_EXTENSION_NAME});
    if (!device) vulkan_log.warn("could not make a device to share with the renderer, {}", device.error());
    return device.value_or(nullptr);
}

base::Result<std::shared_ptr<Device>> create_own_device(const std::shared_ptr<Instance>& instance,
                                                        DeviceChoice choice) {
    std::vector<const char*> extensions{VK_KHR_SWAPCHAIN_EXTENSION_NAME};
    // Vulkan demands that a device which lists the portability subset has it enabled.
    if (const char* subset = check_portability_subset(*instance, choice.physical))
        extensions.push_back(subset);
    auto device = std::make_shared<Device>();
    TRY(vk_step("creating the device", open_device(*device, instance, choice, extensions)));
    return device;
}

} // namespace

// The body runs before the members are released, so the instance is still there to destroy the
// surface with.
WindowDevice::~WindowDevice() {
    destroy_surface();
}

// With no surface the instance is not touched, so this also works after an `open` that failed
// early. Clearing the handle keeps a second call from destroying it twice.
void WindowDevice::destroy_surface() {
    if (surface) instance->vk.vkDestroySurfaceKHR(instance->handle, surface, nullptr);
    surface = VK_NULL_HANDLE;
}

base::Result<void> WindowDevice::create_surface(const platform::Window& window) {
    const auto created = platform::create_vulkan_surface(window, instance->handle);
    if (!created) return base::fail("creating the surface: {}", created.error());
    surface = *created;
    return {};
}

base::Result<void> WindowDevice::open(const platform::Window& window) {
    const auto new_instance = create_instance();
    TRY(new_instance);
    instance = *new_instance;

    TRY(create_surface(window));

    const auto choice = pick_present_device(*instance, surface);
    TRY(choice);
    // Both pointers hold the same object when sharing works; otherwise `shared` stays null and
    // `device` gets its own.
    device = shared = create_shared_device(instance, *choice);
    if (!shared) {
        const auto own = create_own_device(instance, *choice);
        TRY(own);
        device = *own;
    }
    vulkan_log.info("Vulkan on {}{}", device->name(), shared ? ", the renderer's device too" : "");
    return {};
}

// The old surface goes first, as Vulkan may refuse a second one for a window in use. If making the
// new one fails, `surface` stays null.
base::Result<void> WindowDevice::renew_surface(const platform::Window& window) {
    destroy_surface();
    TRY(create_surface(window));
    // Asks about the queue family that the device was opened with, since that cannot change any
    // more.
    if (can_present(*instance, {device->physical, device->queue_family}, surface)) return {};
    return base::fail("{} cannot present to the window any more", device->name());
}

} // namespace display
