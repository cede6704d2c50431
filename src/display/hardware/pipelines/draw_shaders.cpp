#include "display/hardware/pipelines/draw_shaders.h"

#include "display/vulkan/spirv.h"
#include "display/vulkan/step.h"
#include "embedded/align_quaternions_shader.h"
#include "embedded/draw_fragment_shader.h"
#include "embedded/interpreter_shader.h"
#include "embedded/pass_through_shader.h"
#include "embedded/translation_head.h"
#include "embedded/translation_placement.h"

namespace display {

namespace {

using Spirv = base::Result<std::vector<u32>>;

Spirv compile_fragment_shader(std::string_view definitions) {
    return compile_glsl(ShaderStage::fragment,
                        fmt::format("#version 450\n{}\n{}", definitions, embedded::draw_fragment_shader),
                        "fragment shader");
}

struct CompiledShaders {
    Spirv pass_through =
        compile_glsl(ShaderStage::vertex, embedded::pass_through_shader, "pass-through shader");
    Spirv interpreter = compile_glsl(ShaderStage::vertex, interpreter_glsl(), "interpreting shader");
    Spirv fragment = compile_fragment_shader("");
    Spirv depth_writing_fragment = compile_fragment_shader("#define WRITES_DEPTH");
    Spirv align_quaternions =
        compile_glsl(ShaderStage::geometry, embedded::align_quaternions_shader, "quaternion shader");
};

base::Result<void> create_layouts(DrawShaders& shaders, const Device& device) {
    std::array<VkDescriptorSetLayoutBinding, draw_binding::count> bindings;
    for (u32 binding = 0; binding < bindings.size(); ++binding) {
        const VkShaderStageFlags stage =
            binding < draw_binding::program ? VK_SHADER_STAGE_FRAGMENT_BIT : VK_SHADER_STAGE_VERTEX_BIT;
        bindings[binding] = {binding, descriptor_type(binding), 1, stage};
    }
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

std::string interpreter_glsl() {
    return fmt::format("{}\nvoid place(inout vec4 position) {{\n{}}}\n{}", embedded::translation_head,
                       embedded::translation_placement, embedded::interpreter_shader);
}

base::Result<DrawShaders> create_draw_shaders(const RendererDevice& device) {
    static const CompiledShaders compiled;
    const auto load = [&](Owned<VkShaderModule>& module, const Spirv& words) -> base::Result<void> {
        TRY(words);
        return hw_step("create a shader module", create_shader_module(module, device, *words));
    };

    DrawShaders shaders;
    TRY(create_layouts(shaders, device));
    TRY(load(shaders.pass_through, compiled.pass_through));
    TRY(load(shaders.interpreter, compiled.interpreter));
    TRY(load(shaders.fragment, compiled.fragment));
    TRY(load(shaders.depth_writing_fragment, compiled.depth_writing_fragment));
    if (device.geometry_shaders) TRY(load(shaders.align_quaternions, compiled.align_quaternions));
    return shaders;
}

} // namespace display
