// The presenter's pipelines: flat triangles into the window's image, with viewport and scissor set for each
// draw.
#pragma once

#include "display/vulkan/spirv.h"

namespace display {

/// Loads a compiled shader of display/shaders.
base::Result<Owned<VkShaderModule>> load_present_shader(const Device& device, std::span<const u32> spirv);

[[nodiscard]] VkResult create_pipeline_layout(Owned<VkPipelineLayout>& layout, const Device& device,
                                              VkDescriptorSetLayout textures,
                                              std::span<const VkPushConstantRange> constants);

/// The window's images, for those who draw into them.
struct PresentTarget {
    VkRenderPass render_pass = VK_NULL_HANDLE;
    /// Whether the images' format encodes as sRGB what is written to it.
    bool linear_output = false;
};

struct PresentPipeline {
    PresentTarget target;
    VkPipelineLayout layout = VK_NULL_HANDLE;
    VkShaderModule vertex = VK_NULL_HANDLE, fragment = VK_NULL_HANDLE;
    /// The fragment shader's specialisation constant 0, if it has one.
    i32 variant = 0;
    /// The size of one vertex. Without attributes there is no vertex buffer.
    u32 vertex_size = 0;
    std::span<const VkVertexInputAttributeDescription> attributes;
    /// Whether it blends, with colours that are multiplied by their alpha already.
    bool blends = false;
};

[[nodiscard]] VkResult create_present_pipeline(Owned<VkPipeline>& pipeline, const Device& device,
                                               const PresentPipeline& wanted);

} // namespace display
