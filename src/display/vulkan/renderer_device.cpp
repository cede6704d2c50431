/*
 * Finds out which optional features a GPU has and opens a device that enables those along with the
 * required ones. decide_capabilities stores the answers as flags in the RendererDevice, and from
 * then on the flags alone decide: features_for, the extension list and the feature chain all
 * follow them, and have to agree with each other. create_renderer_device does not check the needs
 * itself, so a caller does that first, with device_meets_needs or device_is_suitable. Several
 * environment variables change the choices.
 */
#include "display/vulkan/renderer_device.h"

#include "base/environment.h"
#include "display/vulkan/renderer_needs.h"

namespace display {

namespace {

// Only the presence counts, not the value: MORVEK_STATIC_BLEND=0 turns dynamic blending off as
// well.
bool is_set(const std::string& variable) {
    return base::environment_variable(variable).has_value();
}

/// What a GPU has or what a device enables. The records point at each other once they are chained.
struct Features {
    // Not part of the chain: the query has a core record of its own, and open_device takes this
    // one separately.
    VkPhysicalDeviceFeatures core{};
    VkPhysicalDeviceVulkan13Features vulkan13{.sType = VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_VULKAN_1_3_FEATURES};
    VkPhysicalDeviceExtendedDynamicState3FeaturesEXT state3{
        .sType = VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_EXTENDED_DYNAMIC_STATE_3_FEATURES_EXT};
    VkPhysicalDeviceExtendedDynamicState2FeaturesEXT state2{
        .sType = VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_EXTENDED_DYNAMIC_STATE_2_FEATURES_EXT};

    // Each record put in goes to the front and points at the one before, so with both the order is
    // state2, state3, vulkan13. The pointers lead into this very object: a copy made afterwards
    // would still point at the old one, so chain only where the object stays.
    void* chain(bool with_state3, bool with_state2) {
        void* first = &vulkan13;
        if (with_state3) state3.pNext = std::exchange(first, &state3);
        if (with_state2) state2.pNext = std::exchange(first, &state2);
        return first;
    }
};

void decide_capabilities(RendererDevice& device, const Instance& instance, VkPhysicalDevice physical) {
    const auto extensions = device_extensions(instance, physical);
    // MORVEK_STATIC_BLEND makes both extensions look missing. Their records then stay out of the
    // query and keep their zeros, which read as unsupported below.
    const auto may_use = [&](std::string_view name) {
        return !is_set("MORVEK_STATIC_BLEND") && lists_extension(extensions, name);
    };
    Features has;
    VkPhysicalDeviceFeatures2 query{.sType = VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_FEATURES_2,
                                    .pNext =
                                        has.chain(may_use(VK_EXT_EXTENDED_DYNAMIC_STATE_3_EXTENSION_NAME),
                                                  may_use(VK_EXT_EXTENDED_DYNAMIC_STATE_2_EXTENSION_NAME))};
    instance.vk.vkGetPhysicalDeviceFeatures2(physical, &query);

    device.logic_op_supported = query.features.logicOp;
    device.geometry_shaders = query.features.geometryShader;
    device.pipeline_statistics = query.features.pipelineStatisticsQuery && is_set("MORVEK_GPU_TIMES");
    device.cache_control = has.vulkan13.pipelineCreationCacheControl;
    // All three or nothing: a GPU with a dynamic equation but no dynamic write mask counts as
    // having no dynamic blending.
    device.dynamic_blend = has.state3.extendedDynamicState3ColorBlendEnable &&
                           has.state3.extendedDynamicState3ColorBlendEquation &&
                           has.state3.extendedDynamicState3ColorWriteMask;
    // The switch for the logic operation belongs to the state 3 extension, which is enabled only
    // with dynamic_blend. The operation itself comes from state 2, so both are needed.
    device.dynamic_logic_op = device.dynamic_blend && device.logic_op_supported &&
                              has.state2.extendedDynamicState2LogicOp &&
                              has.state3.extendedDynamicState3LogicOpEnable;
}

// Asking for a feature that the GPU lacks makes device creation fail, so optional ones copy the
// flags. Those set to VK_TRUE outright are safe to ask for once the needs are met: depth clamping
// is checked there, and Vulkan 1.3 requires the others in its record.
Features features_for(const RendererDevice& device) {
    Features enabled;
    enabled.core.logicOp = device.logic_op_supported;
    enabled.core.geometryShader = device.geometry_shaders;
    enabled.core.depthClamp = VK_TRUE;
    enabled.core.pipelineStatisticsQuery = device.pipeline_statistics;
    enabled.vulkan13.pipelineCreationCacheControl = device.cache_control;
    enabled.vulkan13.synchronization2 = VK_TRUE;
    enabled.vulkan13.dynamicRendering = VK_TRUE;
    // Lets a fragment shader leave out inputs that it does not use.
    enabled.vulkan13.maintenance4 = VK_TRUE;
    // These may be set without a look at dynamic_blend, because `chain` leaves the whole record
    // out when that is false. The same goes for state2 and dynamic_logic_op.
    enabled.state3.extendedDynamicState3ColorBlendEnable = VK_TRUE;
    enabled.state3.extendedDynamicState3ColorBlendEquation = VK_TRUE;
    enabled.state3.extendedDynamicState3ColorWriteMask = VK_TRUE;
    enabled.state3.extendedDynamicState3LogicOpEnable = device.dynamic_logic_op;
    enabled.state2.extendedDynamicState2LogicOp = VK_TRUE;
    return enabled;
}

} // namespace

// Takes the first format that works as a depth and stencil attachment with optimal tiling. A GPU
// without D24S8 therefore gets D32S8, whatever the order.
std::optional<VkFormat> pick_depth_format(const Instance& instance, VkPhysicalDevice physical) {
    VkFormat formats[] = {VK_FORMAT_D24_UNORM_S8_UINT, VK_FORMAT_D32_SFLOAT_S8_UINT};
    if (is_set("MORVEK_FLOAT_DEPTH")) std::swap(formats[0], formats[1]);
    for (const VkFormat format : formats) {
        VkFormatProperties properties{};
        instance.vk.vkGetPhysicalDeviceFormatProperties(physical, format, &properties);
        if (properties.optimalTilingFeatures & VK_FORMAT_FEATURE_DEPTH_STENCIL_ATTACHMENT_BIT) return format;
    }
    return std::nullopt;
}

bool device_meets_needs(const Instance& instance, VkPhysicalDevice physical) {
    return unmet_needs(instance, physical).empty();
}

// The index is checked before it is used. Both queue bits have to be there: a family that only
// computes fails.
bool device_is_suitable(const Instance& instance, DeviceChoice choice) {
    constexpr VkQueueFlags needed = VK_QUEUE_GRAPHICS_BIT | VK_QUEUE_COMPUTE_BIT;
    const auto families = queue_families(instance, choice.physical);
    return choice.queue_family < families.size() &&
           (families[choice.queue_family].queueFlags & needed) == needed &&
           device_meets_needs(instance, choice.physical);
}

base::Result<std::shared_ptr<RendererDevice>>
create_renderer_device(std::shared_ptr<Instance> instance, DeviceChoice choice,
                       std::span<const char* const> extra_extensions) {
    auto device = std::make_shared<RendererDevice>();
    // Has to come before the extensions and features, which read the flags, and before `instance`
    // is moved away.
    decide_capabilities(*device, *instance, choice.physical);

    std::vector<const char*> extensions{VK_KHR_PUSH_DESCRIPTOR_EXTENSION_NAME};
    extensions.insert(extensions.end(), extra_extensions.begin(), extra_extensions.end());
    if (const char* subset = check_portability_subset(*instance, choice.physical))
        extensions.push_back(subset);
    // The same two flags go to `chain` below: a feature record may be chained only if its
    // extension is enabled.
    if (device->dynamic_blend) extensions.push_back(VK_EXT_EXTENDED_DYNAMIC_STATE_3_EXTENSION_NAME);
    if (device->dynamic_logic_op) extensions.push_back(VK_EXT_EXTENDED_DYNAMIC_STATE_2_EXTENSION_NAME);

    Features features = features_for(*device);
    // Points into `features`, which must stay in place until open_device returns.
    const void* const chain = features.chain(device->dynamic_blend, device->dynamic_logic_op);
    TRY(hw_step("create a device",
                open_device(*device, std::move(instance), choice, extensions, &features.core, chain)));
    return device;
}

// Asks for no instance extensions, so nothing made from this instance can show a window. The
// loader has to be there before the first Vulkan call.
base::Result<std::shared_ptr<RendererDevice>> open_renderer_device() {
    if (const auto loaded = load_vulkan(); !loaded) return base::fail("no Vulkan loader, {}", loaded.error());
    const auto made = enable_portability_enumeration({.sType = VK_STRUCTURE_TYPE_APPLICATION_INFO,
                                                      .pApplicationName = "morvek",
                                                      .apiVersion = VK_API_VERSION_1_3},
                                                     {});
    if (!made) return hw_step_error("create an instance", made.error());
    const Instance& instance = **made;

    const auto listed = enumerate<VkPhysicalDevice>(instance.vk.vkEnumeratePhysicalDevices, instance.handle);
    if (!listed) return hw_step_error("list the GPUs", listed.error());
    const auto choice = pick_device(instance, *listed, [&](DeviceChoice candidate) {
        return device_meets_needs(instance, candidate.physical);
    });
    if (!choice) return base::fail("no GPU with Vulkan 1.3, push descriptors and a D24S8 depth format");
    return create_renderer_device(*made, *choice);
}

} // namespace display
