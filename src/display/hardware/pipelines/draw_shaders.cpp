/*
 * Makes the layouts and shader modules that the pipelines of a renderer share.
 * `create_draw_shaders` first makes the descriptor set layout, then the pipeline layout that
 * refers to it, then one module for each embedded SPIR-V text. The first failure ends the work,
 * and the `Owned` members already filled release what they hold.
 */
#include "display/hardware/pipelines/draw_shaders.h"

#include "display/vulkan/spirv.h"
#include "display/vulkan/step.h"
#include "embedded/align_quaternions_spirv.h"
#include "embedded/depth_writing_fragment_spirv.h"
#include "embedded/fragment_spirv.h"
#include "embedded/interpreter_spirv.h"
#include "embedded/pass_through_spirv.h"

namespace display {

namespace {

base::Result<void> create_layouts(DrawShaders& shaders, const Device& device) {
    std::array<VkDescriptorSetLayoutBinding, draw_binding::count> bindings;
    for (u32 binding = 0; binding < bindings.size(); ++binding) {
        // The numbering of `draw_binding` decides the stage: bindings 0 to 4 are visible to the
        // fragment shader, 5 to 7 to the vertex shader. A new binding has to go on the proper side
        // of `program`.
        const VkShaderStageFlags stage =
            binding < draw_binding::program ? VK_SHADER_STAGE_FRAGMENT_BIT : VK_SHADER_STAGE_VERTEX_BIT;
        bindings[binding] = {binding, descriptor_type(binding), 1, stage};
    }
    // Push descriptors are written into the command buffer, so no descriptor pool or set is
    // allocated for a draw.
    TRY(hw_step(
        "create a descriptor set layout",
        shaders.set_layout.create(device, {.sType = VK_STRUCTURE_TYPE_DESCRIPTOR_SET_LAYOUT_CREATE_INFO,
                                           .flags = VK_DESCRIPTOR_SET_LAYOUT_CREATE_PUSH_DESCRIPTOR_BIT_KHR,
                                           .bindingCount = draw_binding::count,
                                           .pBindings = bindings.data()})));
    return hw_step(
        "create a pipeline layout",
        shaders.pipeline_layout.create(device, {.sType = VK_STRUCTURE_TYPE_PIPELINE_LAYOUT_CREATE_INFO,
                                                .setLayoutCount = 1,
                                                .pSetLayouts = shaders.set_layout.address()}));
}

} // namespace

base::Result<DrawShaders> create_draw_shaders(const RendererDevice& device) {
    const auto load = [&](Owned<VkShaderModule>& module, std::span<const u32> spirv) {
        return hw_step("create a shader module", create_shader_module(module, device, spirv));
    };

    DrawShaders shaders;
    TRY(create_layouts(shaders, device));
    TRY(load(shaders.pass_through, embedded::pass_through_spirv));
    TRY(load(shaders.interpreter, embedded::interpreter_spirv));
    TRY(load(shaders.fragment, embedded::fragment_spirv));
    TRY(load(shaders.depth_writing_fragment, embedded::depth_writing_fragment_spirv));
    // Left null otherwise, which `shader_stages` checks before it adds the geometry stage.
    if (device.geometry_shaders) TRY(load(shaders.align_quaternions, embedded::align_quaternions_spirv));
    return shaders;
}

} // namespace display
