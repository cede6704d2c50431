/*
 * Works out the renderer's settings from the Vulkan device's limits and the MORVEK environment
 * variables. Small helpers each answer one question about the device or the environment, and
 * `renderer_settings` gathers their answers into one constant struct. Only the lack of a usable
 * depth format is an error; other shortcomings lower a value or switch a feature off. The two
 * depth fallbacks are logged.
 */
#include "display/hardware/settings.h"

#include <algorithm>

#include "base/environment.h"
#include "display/hardware/log.h"

namespace display {

namespace {

constexpr u64 gibibyte = u64{1} << 30;

// Only presence counts, so a switch set to 0 is still on. MORVEK_DEPTH_BLITS is compared with "0"
// instead.
bool is_set(const char* variable) {
    return base::environment_variable(variable).has_value();
}

// Scaling needs the format as source and as destination, so one of the two bits alone is not
// enough.
bool can_blit(const Device& device, VkFormat format) {
    constexpr VkFormatFeatureFlags both_ways =
        VK_FORMAT_FEATURE_BLIT_SRC_BIT | VK_FORMAT_FEATURE_BLIT_DST_BIT;
    VkFormatProperties properties{};
    device.instance->vk.vkGetPhysicalDeviceFormatProperties(device.physical, format, &properties);
    return (properties.optimalTilingFeatures & both_ways) == both_ways;
}

/// The console's buffers are up to 1,024 pixels a side.
u32 usable_scale(const Device& device, u32 requested) {
    // With a `maxImageDimension2D` of 4096 the limit is 4, so a request for 6 gives 4. The outer
    // `max` turns a request of 0 into 1.
    constexpr u32 max_scale = 8;
    if (!can_blit(device, color_image_format)) return 1;
    const u32 limit = device.properties.limits.maxImageDimension2D / 1024;
    return std::max(std::min({requested, limit, max_scale}), 1u);
}

// Takes the largest single heap and not the sum. Without a device-local heap it answers 1 GiB, so
// the result is never 0.
u64 largest_local_heap(const Device& device) {
    u64 largest = 0;
    for (const VkMemoryHeap& heap : std::span(device.memory.memoryHeaps, device.memory.memoryHeapCount))
        if (heap.flags & VK_MEMORY_HEAP_DEVICE_LOCAL_BIT) largest = std::max<u64>(largest, heap.size);
    return largest != 0 ? largest : gibibyte;
}

// Zero valid bits mean that the queue family cannot write timestamps.
bool has_timestamps(const Device& device) {
    return queue_families(*device.instance, device.physical)[device.queue_family].timestampValidBits != 0;
}

} // namespace

base::Result<RendererSettings> renderer_settings(const RendererDevice& device, u32 requested_scale,
                                                 bool shown_from_gpu) {
    const auto depth_format = pick_depth_format(*device.instance, device.physical);
    if (!depth_format) return base::fail("the GPU can't draw into a depth and stencil format");

    const VkPhysicalDeviceLimits& limits = device.properties.limits;
    const bool integrated = device.properties.deviceType == VK_PHYSICAL_DEVICE_TYPE_INTEGRATED_GPU;
    // A discrete GPU with 6 GiB gets a budget of 3 GiB, and one with 12 GiB stops at 4. An
    // integrated one with 256 MiB would get 64 MiB, which the outer `max` raises to 1 GiB.
    const u64 heap = largest_local_heap(device);
    // Some integrated GPUs call only 256 MiB their own, and page in what does not fit there.
    const u64 budget =
        std::max(integrated ? std::min(heap / 4, 2 * gibibyte) : std::min(heap / 2, 4 * gibibyte), gibibyte);
    // MORVEK_CPU_SHADERS wins over MORVEK_GPU_SHADERS if both are set. Vulkan's alignments are
    // powers of two, so the larger of one and 16 satisfies both. The memory and surface budgets
    // each get the full amount and do not share it.
    const RendererSettings settings{
        .scale = usable_scale(device, requested_scale),
        .shown_from_gpu = shown_from_gpu,
        .gpu_shading = !is_set("MORVEK_CPU_SHADERS") && (!integrated || is_set("MORVEK_GPU_SHADERS")),
        .translate_programs = !is_set("MORVEK_INTERPRET_SHADERS"),
        .wait_for_shaders = is_set("MORVEK_WAIT_FOR_SHADERS"),
        .generic_shaders = is_set("MORVEK_GENERIC_SHADERS"),
        .gpu_times = is_set("MORVEK_GPU_TIMES") && has_timestamps(device),
        .depth_format = *depth_format,
        .depth_blits =
            can_blit(device, *depth_format) && base::environment_variable("MORVEK_DEPTH_BLITS") != "0",
        .max_image_size = limits.maxImageDimension2D,
        .max_lod_bias = limits.maxSamplerLodBias,
        .uniform_alignment = std::max<u64>(limits.minUniformBufferOffsetAlignment, 16),
        .storage_alignment = std::max<u64>(limits.minStorageBufferOffsetAlignment, 16),
        .memory_budget = budget,
        .allocation_budget = std::min(limits.maxMemoryAllocationCount / 2, 4096u),
        .surface_budget = budget};

    if (settings.float_depth())
        hardware_log.info("depth buffers are drawn in 32-bit floats standing for the console's 24 bits");
    if (!settings.depth_blits)
        hardware_log.info(
            "the GPU can't blit depth buffers, they are scaled on the CPU on their way to and from memory");
    return settings;
}

} // namespace display
