// A device with all that the hardware renderer needs: Vulkan 1.3, push descriptors, depth clamping, and
// blending as dynamic state where the GPU has that. The presenter makes one to share, so that the screens are
// shown without leaving the GPU; otherwise the renderer opens its own.
#pragma once

#include "display/vulkan/device.h"

namespace display {

struct RendererDevice : Device {
    /// Whether blending, its equation and the write mask are dynamic state. MORVEK_STATIC_BLEND turns it off.
    bool dynamic_blend = false;
    /// Whether the logic operation and its switch are dynamic state too.
    bool dynamic_logic_op = false;
    bool logic_op_supported = false;
    bool geometry_shaders = false;
    /// Whether pipeline statistics can be queried. Only with MORVEK_GPU_TIMES.
    bool pipeline_statistics = false;
    /// Whether a pipeline may be asked for with VK_PIPELINE_CREATE_FAIL_ON_PIPELINE_COMPILE_REQUIRED_BIT.
    bool cache_control = false;
};

/// D24S8 before D32S8, or with MORVEK_FLOAT_DEPTH the other way round.
std::optional<VkFormat> pick_depth_format(const Instance& instance, VkPhysicalDevice physical);

bool device_meets_needs(const Instance& instance, VkPhysicalDevice physical);

/// Whether the GPU meets the needs, and the family can draw and compute.
bool device_is_suitable(const Instance& instance, DeviceChoice choice);

base::Result<std::shared_ptr<RendererDevice>>
create_renderer_device(std::shared_ptr<Instance> instance, DeviceChoice choice,
                       std::span<const char* const> extra_extensions = {});

/// Opens the best GPU that meets the needs, with an instance of its own that knows no window.
base::Result<std::shared_ptr<RendererDevice>> open_renderer_device();

} // namespace display
