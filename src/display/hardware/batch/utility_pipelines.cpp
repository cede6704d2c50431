/*
 * Runs compute shaders that read one image or buffer and write one storage image. Each public
 * method packs its shader, input, destination, push constants and size into a `Dispatch` and hands
 * it to `run`. That builds the pipeline if there is none yet, gets the command buffer from
 * `Submissions`, then binds, pushes and dispatches. Descriptors are pushed into the command buffer
 * itself, so no descriptor pool or set has to outlive the call.
 */
#include "display/hardware/batch/utility_pipelines.h"

#include "display/vulkan/spirv.h"
#include "embedded/depth_to_color_spirv.h"
#include "embedded/transfer_spirv.h"
#include "embedded/upright_spirv.h"

namespace display {

namespace {

/// The side of each shader's work group.
constexpr u32 group_side = 8;

// Needs no sampler, since storage images are read and written by texel. The general layout is the
// one `create_image` leaves an image in.
VkDescriptorImageInfo storage(const ImageRecord& image) {
    return {.imageView = *image.view, .imageLayout = VK_IMAGE_LAYOUT_GENERAL};
}

// Index 0 is the image because `Binding` names it first; the order there and the test here must
// change together.
VkDescriptorType type_of(const std::variant<VkDescriptorImageInfo, VkDescriptorBufferInfo>& binding) {
    return binding.index() == 0 ? VK_DESCRIPTOR_TYPE_STORAGE_IMAGE : VK_DESCRIPTOR_TYPE_STORAGE_BUFFER;
}

} // namespace

// The layouts are shaped by the first dispatch: the kind of its input and the size of its
// constants. Later dispatches through the same `utility` must match both, which holds because each
// public method has a pipeline of its own. If a step fails, `utility.pipeline` stays empty and the
// next `run` tries again.
base::Result<void> UtilityPipelines::create_utility_pipeline(UtilityPipeline& utility,
                                                             const Dispatch& dispatch) {
    // Vulkan needs the module only while the pipeline is being created, so it may go when this
    // returns.
    Owned<VkShaderModule> module;
    TRY(hw_step("create a shader module", create_shader_module(module, device, dispatch.spirv)));

    const VkDescriptorSetLayoutBinding bindings[] = {
        {0, type_of(dispatch.input), 1, VK_SHADER_STAGE_COMPUTE_BIT},
        {1, VK_DESCRIPTOR_TYPE_STORAGE_IMAGE, 1, VK_SHADER_STAGE_COMPUTE_BIT}};
    // Without the push descriptor flag, `run` could not use `vkCmdPushDescriptorSetKHR` with this
    // layout.
    const VkDescriptorSetLayoutCreateInfo set{.sType = VK_STRUCTURE_TYPE_DESCRIPTOR_SET_LAYOUT_CREATE_INFO,
                                              .flags =
                                                  VK_DESCRIPTOR_SET_LAYOUT_CREATE_PUSH_DESCRIPTOR_BIT_KHR,
                                              .bindingCount = std::size(bindings),
                                              .pBindings = bindings};
    TRY(hw_step("create a descriptor set layout", utility.set_layout.create(device, set)));

    // The sizes are 44 bytes for `TransferParams`, 16 for `DepthToColorParams` and 8 for
    // `turn_upright`, all within the 128 that Vulkan guarantees.
    const VkPushConstantRange constants{VK_SHADER_STAGE_COMPUTE_BIT, 0,
                                        static_cast<u32>(dispatch.constants.size())};
    const VkPipelineLayoutCreateInfo layout{.sType = VK_STRUCTURE_TYPE_PIPELINE_LAYOUT_CREATE_INFO,
                                            .setLayoutCount = 1,
                                            .pSetLayouts = utility.set_layout.address(),
                                            .pushConstantRangeCount = 1,
                                            .pPushConstantRanges = &constants};
    TRY(hw_step("create a pipeline layout", utility.layout.create(device, layout)));

    const VkComputePipelineCreateInfo info{
        .sType = VK_STRUCTURE_TYPE_COMPUTE_PIPELINE_CREATE_INFO,
        .stage = {.sType = VK_STRUCTURE_TYPE_PIPELINE_SHADER_STAGE_CREATE_INFO,
                  .stage = VK_SHADER_STAGE_COMPUTE_BIT,
                  .module = *module,
                  .pName = "main"},
        .layout = *utility.layout};
    VkPipeline pipeline = VK_NULL_HANDLE;
    TRY(hw_step("create a pipeline",
                device.vk.vkCreateComputePipelines(device.handle, cache, 1, &info, nullptr, &pipeline)));
    utility.pipeline = {device, pipeline};
    return {};
}

base::Result<void> UtilityPipelines::run(UtilityPipeline& utility, const Dispatch& dispatch) {
    if (!utility.pipeline) TRY(create_utility_pipeline(utility, dispatch));
    // A dispatch is not allowed inside a render pass; `record` ends the open one and makes earlier
    // writes visible to the shader.
    const auto commands = submissions.record(dispatch.work);
    TRY(commands);

    const VkDescriptorImageInfo destination = storage(dispatch.destination);
    // `get_if` gives null for the alternative that is not held, so just one of the two pointers is
    // set, and it agrees with the type from `type_of`.
    const VkWriteDescriptorSet writes[] = {
        {.sType = VK_STRUCTURE_TYPE_WRITE_DESCRIPTOR_SET,
         .descriptorCount = 1,
         .descriptorType = type_of(dispatch.input),
         .pImageInfo = std::get_if<VkDescriptorImageInfo>(&dispatch.input),
         .pBufferInfo = std::get_if<VkDescriptorBufferInfo>(&dispatch.input)},
        {.sType = VK_STRUCTURE_TYPE_WRITE_DESCRIPTOR_SET,
         .dstBinding = 1,
         .descriptorCount = 1,
         .descriptorType = VK_DESCRIPTOR_TYPE_STORAGE_IMAGE,
         .pImageInfo = &destination}};
    device.vk.vkCmdBindPipeline(*commands, VK_PIPELINE_BIND_POINT_COMPUTE, *utility.pipeline);
    device.vk.vkCmdPushDescriptorSetKHR(*commands, VK_PIPELINE_BIND_POINT_COMPUTE, *utility.layout, 0,
                                        std::size(writes), writes);
    device.vk.vkCmdPushConstants(*commands, *utility.layout, VK_SHADER_STAGE_COMPUTE_BIT, 0,
                                 static_cast<u32>(dispatch.constants.size()), dispatch.constants.data());
    // Rounds up so that a partial group still covers the edge: 400 pixels take 50 groups, 401 take
    // 51.
    const auto groups = [](u32 pixels) { return (pixels + group_side - 1) / group_side; };
    device.vk.vkCmdDispatch(*commands, groups(dispatch.width), groups(dispatch.height), 1);
    return {};
}

base::Result<void> UtilityPipelines::blit_surfaces(Work work, const ImageRecord& source,
                                                   const ImageRecord& destination,
                                                   const TransferParams& params) {
    return run(blit, {embedded::transfer_spirv, work, storage(source), destination,
                      std::as_bytes(std::span(&params, 1)), params.output_width, params.output_height});
}

base::Result<void> UtilityPipelines::turn_upright(const ImageRecord& source, const ImageRecord& destination) {
    // The size is that of the turned picture, so the groups cover the destination and not the
    // source.
    const u32 size[] = {destination.shape.width, destination.shape.height};
    return run(upright, {embedded::upright_spirv, Work::capture, storage(source), destination,
                         std::as_bytes(std::span(size)), size[0], size[1]});
}

base::Result<void> UtilityPipelines::depth_to_color(VkDescriptorBufferInfo planes,
                                                    const ImageRecord& destination,
                                                    const DepthToColorParams& params) {
    // `planes` is bound as a storage buffer, so its buffer needs that usage and its offset the
    // device's alignment for it.
    return run(depth_conversion, {embedded::depth_to_color_spirv, Work::copy, planes, destination,
                                  std::as_bytes(std::span(&params, 1)), params.width, params.height});
}

} // namespace display
