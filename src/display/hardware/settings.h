// What the renderer decides once, from the GPU's limits and the environment's switches. It never changes
// afterwards, so any thread may read it.
#pragma once

#include "display/vulkan/renderer_device.h"

namespace display {

/// The format of every color surface and every texture.
inline constexpr VkFormat color_image_format = VK_FORMAT_R8G8B8A8_UNORM;

struct RendererSettings {
    /// Host pixels for each of the console's, along either axis: 1 to 8.
    u32 scale = 1;
    /// Whether the device is the presenter's.
    bool shown_from_gpu = false;

    /// Off with MORVEK_CPU_SHADERS, and on an integrated GPU without MORVEK_GPU_SHADERS.
    bool gpu_shading = true;
    /// Off with MORVEK_INTERPRET_SHADERS.
    bool translate_programs = true;
    /// Switched on by MORVEK_WAIT_FOR_SHADERS, MORVEK_GENERIC_SHADERS and MORVEK_GPU_TIMES.
    bool wait_for_shaders = false;
    bool generic_shaders = false;
    bool gpu_times = false;

    VkFormat depth_format = VK_FORMAT_D24_UNORM_S8_UINT;
    /// Whether the GPU scales depth buffers. If it cannot, or with MORVEK_DEPTH_BLITS=0, the processor does.
    bool depth_blits = true;

    u32 max_image_size = 0;
    f32 max_lod_bias = 0;
    /// How ranges of the upload ring must be aligned; at least 16.
    u64 uniform_alignment = 16;
    u64 storage_alignment = 16;

    /// The bytes and the number of images that a texture pack may keep on the GPU.
    u64 memory_budget = 0;
    u64 allocation_budget = 0;
    /// The bytes that surfaces may take, and as many again for the textures that are copied from them.
    u64 surface_budget = 0;

    bool float_depth() const { return depth_format == VK_FORMAT_D32_SFLOAT_S8_UINT; }
};

/// A requested scale of 0 is 1, and one that the GPU cannot hold is lowered.
base::Result<RendererSettings> renderer_settings(const RendererDevice& device, u32 requested_scale,
                                                 bool shown_from_gpu);

} // namespace display
