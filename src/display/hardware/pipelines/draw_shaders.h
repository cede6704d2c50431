// The shaders that every title's draws share (their texts are in shaders/), and the layout of what a draw
// binds for them. Made once for a renderer; from then on any thread may read them.
#pragma once

#include "display/vulkan/owned.h"
#include "display/vulkan/renderer_device.h"

namespace display {

/// The one set of push descriptors. The last three are bound only for a draw that the GPU shades.
namespace draw_binding {
inline constexpr u32 first_texture = 0, fragment_block = 3, lookup_tables = 4;
inline constexpr u32 program = 5, shading = 6, inputs = 7;
inline constexpr u32 count = 8;
} // namespace draw_binding

constexpr VkDescriptorType descriptor_type(u32 binding) {
    if (binding < draw_binding::fragment_block) return VK_DESCRIPTOR_TYPE_COMBINED_IMAGE_SAMPLER;
    return binding == draw_binding::fragment_block ? VK_DESCRIPTOR_TYPE_UNIFORM_BUFFER
                                                   : VK_DESCRIPTOR_TYPE_STORAGE_BUFFER;
}

/// What the pass-through shader reads: a vertex that the CPU shaded, in clip space again.
struct PassThroughVertex {
    std::array<f32, 4> position, color, texcoords01, texcoord2_and_depth, quaternion, view;
};

struct DrawShaders {
    Owned<VkDescriptorSetLayout> set_layout;
    Owned<VkPipelineLayout> pipeline_layout;

    Owned<VkShaderModule> pass_through, interpreter;
    /// The GPU can test depth early only if the shader does not write it, so just one of the two does.
    Owned<VkShaderModule> fragment, depth_writing_fragment;
    /// For lit draws. Null on a GPU without geometry shaders.
    Owned<VkShaderModule> align_quaternions;
};

base::Result<DrawShaders> create_draw_shaders(const RendererDevice& device);

} // namespace display
