/*
 * Builds the graphics pipelines that draw into the window's render pass, and the shader modules
 * and layouts they need. `create_present_pipeline` joins fixed state, kept in the constants before
 * it, with what a `PresentPipeline` asks for: shaders, vertex layout, blending and the fragment
 * shader's constants. The modules and the layout must be made first, and the modules may go once
 * the pipeline exists.
 */
#include "display/vulkan/present/pipeline.h"

namespace display {

namespace {

// Keeps the pointer to `constants`, which must live until the pipeline is made.
VkPipelineShaderStageCreateInfo stage_of(VkShaderStageFlagBits stage, VkShaderModule module,
                                         const VkSpecializationInfo* constants = nullptr) {
    return {.sType = VK_STRUCTURE_TYPE_PIPELINE_SHADER_STAGE_CREATE_INFO,
            .stage = stage,
            .module = module,
            .pName = "main",
            .pSpecializationInfo = constants};
}

VkPipelineColorBlendAttachmentState blending(bool enabled) {
    return {.blendEnable = enabled,
            .srcColorBlendFactor = VK_BLEND_FACTOR_ONE,
            .dstColorBlendFactor = VK_BLEND_FACTOR_ONE_MINUS_SRC_ALPHA,
            .colorBlendOp = VK_BLEND_OP_ADD,
            .srcAlphaBlendFactor = VK_BLEND_FACTOR_ONE_MINUS_DST_ALPHA,
            .dstAlphaBlendFactor = VK_BLEND_FACTOR_ONE,
            .alphaBlendOp = VK_BLEND_OP_ADD,
            .colorWriteMask = VK_COLOR_COMPONENT_R_BIT | VK_COLOR_COMPONENT_G_BIT | VK_COLOR_COMPONENT_B_BIT |
                              VK_COLOR_COMPONENT_A_BIT};
}

constexpr VkPipelineInputAssemblyStateCreateInfo triangles{
    .sType = VK_STRUCTURE_TYPE_PIPELINE_INPUT_ASSEMBLY_STATE_CREATE_INFO,
    .topology = VK_PRIMITIVE_TOPOLOGY_TRIANGLE_LIST};
// Gives only the counts. The values are dynamic, so their pointers may stay null.
constexpr VkPipelineViewportStateCreateInfo one_viewport{
    .sType = VK_STRUCTURE_TYPE_PIPELINE_VIEWPORT_STATE_CREATE_INFO, .viewportCount = 1, .scissorCount = 1};
// The cull mode left at zero culls nothing, so the triangles' winding does not matter. The line
// width must be 1 even though no lines are drawn, unless the device has wide lines enabled.
constexpr VkPipelineRasterizationStateCreateInfo both_faces{
    .sType = VK_STRUCTURE_TYPE_PIPELINE_RASTERIZATION_STATE_CREATE_INFO, .lineWidth = 1};
constexpr VkPipelineMultisampleStateCreateInfo one_sample{
    .sType = VK_STRUCTURE_TYPE_PIPELINE_MULTISAMPLE_STATE_CREATE_INFO,
    .rasterizationSamples = VK_SAMPLE_COUNT_1_BIT};
// Both must be set in a command buffer before it draws. In return, a new window size needs no new
// pipeline.
constexpr VkDynamicState dynamic_states[] = {VK_DYNAMIC_STATE_VIEWPORT, VK_DYNAMIC_STATE_SCISSOR};
constexpr VkPipelineDynamicStateCreateInfo set_for_each_draw{
    .sType = VK_STRUCTURE_TYPE_PIPELINE_DYNAMIC_STATE_CREATE_INFO,
    .dynamicStateCount = std::size(dynamic_states),
    .pDynamicStates = dynamic_states};

} // namespace

base::Result<Owned<VkShaderModule>> load_present_shader(const Device& device, std::span<const u32> spirv) {
    Owned<VkShaderModule> module;
    TRY(vk_step("creating a shader module", create_shader_module(module, device, spirv)));
    return module;
}

// The one set layout becomes set 0. `constants` may be empty, as its pointer is not read when the
// count is 0.
VkResult create_pipeline_layout(Owned<VkPipelineLayout>& layout, const Device& device,
                                VkDescriptorSetLayout textures,
                                std::span<const VkPushConstantRange> constants) {
    return layout.create(device, {.sType = VK_STRUCTURE_TYPE_PIPELINE_LAYOUT_CREATE_INFO,
                                  .setLayoutCount = 1,
                                  .pSetLayouts = &textures,
                                  .pushConstantRangeCount = static_cast<u32>(constants.size()),
                                  .pPushConstantRanges = constants.data()});
}

VkResult create_present_pipeline(Owned<VkPipeline>& pipeline, const Device& device,
                                 const PresentPipeline& wanted) {
    // Constant 0 is the variant, at byte 0. Constant 1 is `linear_output`, at byte 4, widened
    // because Vulkan wants four bytes for a shader's boolean. A shader that lacks one of them
    // ignores it.
    const std::array<i32, 2> values{wanted.variant, wanted.target.linear_output};
    constexpr VkSpecializationMapEntry entries[] = {{0, 0, sizeof(i32)}, {1, sizeof(i32), sizeof(i32)}};
    const VkSpecializationInfo constants{std::size(entries), entries, sizeof values, values.data()};
    const VkPipelineShaderStageCreateInfo stages[] = {
        stage_of(VK_SHADER_STAGE_VERTEX_BIT, wanted.vertex),
        stage_of(VK_SHADER_STAGE_FRAGMENT_BIT, wanted.fragment, &constants)};
    const VkVertexInputBindingDescription binding{0, wanted.vertex_size, VK_VERTEX_INPUT_RATE_VERTEX};
    // With no attributes the binding is not read, and the vertex shader has to work out its
    // positions by itself.
    const VkPipelineVertexInputStateCreateInfo vertices{
        .sType = VK_STRUCTURE_TYPE_PIPELINE_VERTEX_INPUT_STATE_CREATE_INFO,
        .vertexBindingDescriptionCount = wanted.attributes.empty() ? 0u : 1u,
        .pVertexBindingDescriptions = &binding,
        .vertexAttributeDescriptionCount = static_cast<u32>(wanted.attributes.size()),
        .pVertexAttributeDescriptions = wanted.attributes.data()};
    const VkPipelineColorBlendAttachmentState attachment = blending(wanted.blends);
    const VkPipelineColorBlendStateCreateInfo blend{
        .sType = VK_STRUCTURE_TYPE_PIPELINE_COLOR_BLEND_STATE_CREATE_INFO,
        .attachmentCount = 1,
        .pAttachments = &attachment};
    // Without a depth and stencil state, the render pass must have no such attachment. The subpass
    // is left at 0, the first.
    const VkGraphicsPipelineCreateInfo info{.sType = VK_STRUCTURE_TYPE_GRAPHICS_PIPELINE_CREATE_INFO,
                                            .stageCount = std::size(stages),
                                            .pStages = stages,
                                            .pVertexInputState = &vertices,
                                            .pInputAssemblyState = &triangles,
                                            .pViewportState = &one_viewport,
                                            .pRasterizationState = &both_faces,
                                            .pMultisampleState = &one_sample,
                                            .pColorBlendState = &blend,
                                            .pDynamicState = &set_for_each_draw,
                                            .layout = wanted.layout,
                                            .renderPass = wanted.target.render_pass};
    VkPipeline made = VK_NULL_HANDLE;
    const VkResult result =
        device.vk.vkCreateGraphicsPipelines(device.handle, VK_NULL_HANDLE, 1, &info, nullptr, &made);
    // On success the pipeline held before is destroyed, so the GPU must be done with it. On a
    // failure it stays.
    if (result == VK_SUCCESS) pipeline = Owned(device, made);
    return result;
}

} // namespace display
