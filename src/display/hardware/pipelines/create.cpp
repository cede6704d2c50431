/*
 * Builds one Vulkan graphics pipeline from a `PipelineKey`. The constants at the top hold what
 * does not vary from key to key, the helpers turn parts of the key into shader stages, blending
 * and a list of dynamic states, and `create_pipeline` joins them in one create info. Vulkan gets
 * pointers into the key, the context and locals of that function, so these must stay alive until
 * the driver's call returns. Nothing shared is written here except the driver's pipeline cache.
 */
#include "display/hardware/pipelines/create.h"

#include "display/hardware/pipelines/codes.h"
#include "display/hardware/settings.h"
#include "display/vulkan/step.h"

namespace display {

namespace {

// Constant id n is the n-th 32-bit word of `FragmentWords`: id 3, for example, reads 4 bytes at
// offset 12. Moving, adding or removing a field therefore renumbers the constants after it, and
// the fragment shaders' ids must follow.
constexpr auto specialization_entries = [] {
    std::array<VkSpecializationMapEntry, sizeof(FragmentWords) / 4> entries{};
    for (u32 id = 0; id < entries.size(); ++id) entries[id] = {id, 4 * id, 4};
    return entries;
}();

constexpr VkVertexInputBindingDescription pass_through_binding{0, sizeof(PassThroughVertex),
                                                               VK_VERTEX_INPUT_RATE_VERTEX};

// One location for each four-float member of `PassThroughVertex`, in the order of declaration. The
// struct has 96 bytes, which gives locations 0 to 5; `quaternion`, the fifth member, is location 4
// at offset 64.
constexpr auto pass_through_attributes = [] {
    std::array<VkVertexInputAttributeDescription, sizeof(PassThroughVertex) / 16> attributes{};
    for (u32 k = 0; k < attributes.size(); ++k) attributes[k] = {k, 0, VK_FORMAT_R32G32B32A32_SFLOAT, 16 * k};
    return attributes;
}();

constexpr VkPipelineVertexInputStateCreateInfo pass_through_input{
    .sType = VK_STRUCTURE_TYPE_PIPELINE_VERTEX_INPUT_STATE_CREATE_INFO,
    .vertexBindingDescriptionCount = 1,
    .pVertexBindingDescriptions = &pass_through_binding,
    .vertexAttributeDescriptionCount = pass_through_attributes.size(),
    .pVertexAttributeDescriptions = pass_through_attributes.data()};

/// A vertex program fetches its inputs itself.
constexpr VkPipelineVertexInputStateCreateInfo no_input{
    .sType = VK_STRUCTURE_TYPE_PIPELINE_VERTEX_INPUT_STATE_CREATE_INFO};

// The topology itself is dynamic, so this value mainly fixes its class. A draw may still choose
// lists, strips or fans of triangles, but Vulkan lets it go to lines or points only on devices
// that lift that restriction.
constexpr VkPipelineInputAssemblyStateCreateInfo triangles{
    .sType = VK_STRUCTURE_TYPE_PIPELINE_INPUT_ASSEMBLY_STATE_CREATE_INFO,
    .topology = VK_PRIMITIVE_TOPOLOGY_TRIANGLE_LIST};

// Only the counts are compiled in. The rectangles may stay null here because viewport and scissor
// are dynamic states.
constexpr VkPipelineViewportStateCreateInfo one_viewport{
    .sType = VK_STRUCTURE_TYPE_PIPELINE_VIEWPORT_STATE_CREATE_INFO, .viewportCount = 1, .scissorCount = 1};

constexpr VkPipelineMultisampleStateCreateInfo one_sample{
    .sType = VK_STRUCTURE_TYPE_PIPELINE_MULTISAMPLE_STATE_CREATE_INFO,
    .rasterizationSamples = VK_SAMPLE_COUNT_1_BIT};

// The zeros for the depth and stencil tests are never used, since `dynamic_states` lists those
// settings and each draw must set them. The depth bounds test is not listed and so stays off.
constexpr VkPipelineDepthStencilStateCreateInfo dynamic_depth_stencil{
    .sType = VK_STRUCTURE_TYPE_PIPELINE_DEPTH_STENCIL_STATE_CREATE_INFO};

// A translated program brings its own module in the key, as a bare handle that the key does not
// own. It must stay alive while the pipeline is being created.
VkShaderModule vertex_module(const DrawShaders& shaders, const PipelineKey& key) {
    if (key.vertex_source == VertexSource::translated_program) return key.translated_module;
    return key.vertex_source == VertexSource::cpu_shaded ? *shaders.pass_through : *shaders.interpreter;
}

// The fragment stage keeps the address of `constants`, so the caller's object must outlive the
// returned stages.
std::vector<VkPipelineShaderStageCreateInfo> shader_stages(const DrawShaders& shaders, const PipelineKey& key,
                                                           const VkSpecializationInfo& constants) {
    const auto stage = [](VkShaderStageFlagBits kind, VkShaderModule module,
                          const VkSpecializationInfo* specialization = nullptr) {
        return VkPipelineShaderStageCreateInfo{.sType = VK_STRUCTURE_TYPE_PIPELINE_SHADER_STAGE_CREATE_INFO,
                                               .stage = kind,
                                               .module = module,
                                               .pName = "main",
                                               .pSpecializationInfo = specialization};
    };
    // The flag picks the module and not just a constant, because a shader that writes depth costs
    // the GPU its early depth test. Flags of 5, for example, contain the bit of value 4 and choose
    // the depth-writing one.
    const bool writes_depth = key.fragment_words.depth_flags & depth_flag::written_by_shader;
    std::vector stages{stage(VK_SHADER_STAGE_VERTEX_BIT, vertex_module(shaders, key)),
                       stage(VK_SHADER_STAGE_FRAGMENT_BIT,
                             writes_depth ? *shaders.depth_writing_fragment : *shaders.fragment, &constants)};
    // Without geometry shaders the module is null, and a lit draw goes on with its two other
    // stages.
    if (key.fragment_words.lighting && shaders.align_quaternions)
        stages.push_back(stage(VK_SHADER_STAGE_GEOMETRY_BIT, *shaders.align_quaternions));
    return stages;
}

// With the register at 0x76760000, both colour and alpha get factors 6 and 7, source alpha and one
// minus source alpha, and both operations are 0, an addition: ordinary transparency. With no
// register the equation is worked out from zero, but blending is disabled and Vulkan ignores it.
// The write mask needs no conversion, as Vulkan also has red in the lowest bit.
VkPipelineColorBlendAttachmentState blend_attachment(const ColorOutput& output) {
    const VkColorBlendEquationEXT equation = blend_equation(output.blend_function);
    return {output.blend_function.has_value(),
            equation.srcColorBlendFactor,
            equation.dstColorBlendFactor,
            equation.colorBlendOp,
            equation.srcAlphaBlendFactor,
            equation.dstAlphaBlendFactor,
            equation.alphaBlendOp,
            output.write_mask};
}

// Vulkan ignores the pipeline's own values for the states listed here, and the command buffer must
// set each of them before it draws. A state added here thus needs a matching command in the code
// that records draws.
std::vector<VkDynamicState> dynamic_states(const RendererDevice& device) {
    std::vector states{VK_DYNAMIC_STATE_VIEWPORT,           VK_DYNAMIC_STATE_SCISSOR,
                       VK_DYNAMIC_STATE_DEPTH_TEST_ENABLE,  VK_DYNAMIC_STATE_DEPTH_WRITE_ENABLE,
                       VK_DYNAMIC_STATE_DEPTH_COMPARE_OP,   VK_DYNAMIC_STATE_STENCIL_TEST_ENABLE,
                       VK_DYNAMIC_STATE_STENCIL_OP,         VK_DYNAMIC_STATE_STENCIL_COMPARE_MASK,
                       VK_DYNAMIC_STATE_STENCIL_WRITE_MASK, VK_DYNAMIC_STATE_STENCIL_REFERENCE,
                       VK_DYNAMIC_STATE_BLEND_CONSTANTS,    VK_DYNAMIC_STATE_CULL_MODE,
                       VK_DYNAMIC_STATE_PRIMITIVE_TOPOLOGY};
    // Without these three, the values from `blend_attachment` are compiled in, and each different
    // `ColorOutput` needs a pipeline of its own.
    if (device.dynamic_blend)
        states.insert(states.end(),
                      {VK_DYNAMIC_STATE_COLOR_BLEND_ENABLE_EXT, VK_DYNAMIC_STATE_COLOR_BLEND_EQUATION_EXT,
                       VK_DYNAMIC_STATE_COLOR_WRITE_MASK_EXT});
    // Asked separately from blending, since a device may offer one as dynamic state and not the
    // other.
    if (device.dynamic_logic_op)
        states.insert(states.end(), {VK_DYNAMIC_STATE_LOGIC_OP_ENABLE_EXT, VK_DYNAMIC_STATE_LOGIC_OP_EXT});
    return states;
}

} // namespace

base::Result<Owned<VkPipeline>> create_pipeline(const PipelineContext& context, const PipelineKey& key,
                                                VkPipelineCreateFlags flags) {
    const RendererDevice& device = context.device;
    const bool cpu_shaded = key.vertex_source == VertexSource::cpu_shaded;
    // The data points straight into the caller's key, with no copy in between.
    const VkSpecializationInfo constants{specialization_entries.size(), specialization_entries.data(),
                                         sizeof key.fragment_words, &key.fragment_words};
    const auto stages = shader_stages(context.shaders, key, constants);

    // Depth clamping also turns off Vulkan's clipping at the near and far planes, so vertices
    // shaded on the CPU are not clipped there again, while those shaded on the GPU are. The
    // winding is fixed, and the dynamic cull mode has to be chosen with clockwise as the front. A
    // line width other than 1 would need a device feature.
    const VkPipelineRasterizationStateCreateInfo rasterization{
        .sType = VK_STRUCTURE_TYPE_PIPELINE_RASTERIZATION_STATE_CREATE_INFO,
        .depthClampEnable = cpu_shaded,
        .frontFace = VK_FRONT_FACE_CLOCKWISE,
        .lineWidth = 1};
    const VkPipelineColorBlendAttachmentState attachment = blend_attachment(key.output);
    // When the logic operation is off, `logic_op` gives a plain copy, which the disabled flag
    // makes irrelevant. While one is enabled, Vulkan does not blend.
    const VkPipelineColorBlendStateCreateInfo blending{
        .sType = VK_STRUCTURE_TYPE_PIPELINE_COLOR_BLEND_STATE_CREATE_INFO,
        .logicOpEnable = key.output.logic_op != gpu::LogicOp::off,
        .logicOp = logic_op(key.output.logic_op),
        .attachmentCount = 1,
        .pAttachments = &attachment};
    const auto states = dynamic_states(device);
    const VkPipelineDynamicStateCreateInfo dynamic{.sType =
                                                       VK_STRUCTURE_TYPE_PIPELINE_DYNAMIC_STATE_CREATE_INFO,
                                                   .dynamicStateCount = static_cast<u32>(states.size()),
                                                   .pDynamicStates = states.data()};
    // An undefined format tells Vulkan that there is no such attachment. The formats must agree
    // with the rendering in which the pipeline is used, which is why `has_depth` is part of the
    // key. Depth and stencil share one image format, so they come and go together.
    const VkFormat depth_format = key.has_depth ? context.depth_format : VK_FORMAT_UNDEFINED;
    const VkPipelineRenderingCreateInfo attachments{.sType = VK_STRUCTURE_TYPE_PIPELINE_RENDERING_CREATE_INFO,
                                                    .colorAttachmentCount = 1,
                                                    .pColorAttachmentFormats = &color_image_format,
                                                    .depthAttachmentFormat = depth_format,
                                                    .stencilAttachmentFormat = depth_format};

    // There is no render pass: the chained `attachments` gives the formats for dynamic rendering
    // instead.
    const VkGraphicsPipelineCreateInfo info{.sType = VK_STRUCTURE_TYPE_GRAPHICS_PIPELINE_CREATE_INFO,
                                            .pNext = &attachments,
                                            .flags = flags,
                                            .stageCount = static_cast<u32>(stages.size()),
                                            .pStages = stages.data(),
                                            .pVertexInputState = cpu_shaded ? &pass_through_input : &no_input,
                                            .pInputAssemblyState = &triangles,
                                            .pViewportState = &one_viewport,
                                            .pRasterizationState = &rasterization,
                                            .pMultisampleState = &one_sample,
                                            .pDepthStencilState = &dynamic_depth_stencil,
                                            .pColorBlendState = &blending,
                                            .pDynamicState = &dynamic,
                                            .layout = *context.shaders.pipeline_layout};
    VkPipeline pipeline = VK_NULL_HANDLE;
    // The handle gets its owner only after this step has succeeded, so a failure leaves nothing to
    // destroy.
    TRY(hw_step("create a pipeline", device.vk.vkCreateGraphicsPipelines(device.handle, context.cache, 1,
                                                                         &info, nullptr, &pipeline)));
    return Owned<VkPipeline>(device, pipeline);
}

} // namespace display
