/*
 * Replays a prepared draw into the batch's command buffer as Vulkan commands. `record` first
 * checks whether the batch is new, then pushes descriptors, sets state and issues the draw. Each
 * step goes through `update`, which compares the wanted value with the one in `bound`, stores it
 * and lets the command through only if needed. `bound` must therefore change only together with
 * the command buffer.
 */
#include "display/hardware/draw/recorder.h"

#include <cstring>

#include "display/hardware/pipelines/codes.h"
#include "display/hardware/pipelines/draw_shaders.h"

namespace display {

namespace {

/// The descriptors that one draw changes.
class DescriptorWrites {
public:
    void add(u32 binding, VkSampler sampler, VkImageView view) {
        // The write points into this object's own array, so the object must stay in place until
        // `push`. Indexing by binding keeps the entries of one draw apart.
        images[binding] = {sampler, view, VK_IMAGE_LAYOUT_GENERAL};
        next(binding).pImageInfo = &images[binding];
    }

    void add(u32 binding, const BufferRange& range) {
        buffers[binding] = {range.buffer, range.offset, range.size};
        next(binding).pBufferInfo = &buffers[binding];
    }

    void push(const Device& device, VkCommandBuffer commands, VkPipelineLayout layout) const {
        // Vulkan does not accept a push of zero descriptors. Bindings left out of a push keep what
        // was pushed earlier.
        if (count == 0) return;
        device.vk.vkCmdPushDescriptorSetKHR(commands, VK_PIPELINE_BIND_POINT_GRAPHICS, layout, 0, count,
                                            writes.data());
    }

private:
    VkWriteDescriptorSet& next(u32 binding) {
        // Assigning the whole struct also nulls the pointers, as the array starts uninitialized.
        // The caller then sets the one that fits the descriptor's type. Each binding is added at
        // most once a draw, so `count` stays within the array.
        return writes[count++] = {.sType = VK_STRUCTURE_TYPE_WRITE_DESCRIPTOR_SET,
                                  .dstBinding = binding,
                                  .descriptorCount = 1,
                                  .descriptorType = descriptor_type(binding)};
    }

    std::array<VkDescriptorImageInfo, draw_binding::count> images;
    std::array<VkDescriptorBufferInfo, draw_binding::count> buffers;
    std::array<VkWriteDescriptorSet, draw_binding::count> writes;
    u32 count = 0;
};

/// Vulkan's own records have no comparison. Those that are compared here have no padding, so their bytes will
/// do.
template <class T> bool same(const T& a, const T& b) {
    if constexpr (std::equality_comparable<T>)
        return a == b;
    else
        return std::memcmp(&a, &b, sizeof a) == 0;
}

} // namespace

template <class T> bool DrawRecorder::update(T& held, const T& wanted) {
    // In a new command buffer nothing is set yet, even where the wanted value equals a default in
    // `bound`. A first draw with `depth_test` false must still send it.
    if (!first_of_batch && same(held, wanted)) return false;
    held = wanted;
    return true;
}

void DrawRecorder::record(const RecordedDraw& draw) {
    first_of_batch = batch != submissions.serial();
    if (first_of_batch) {
        batch = submissions.serial();
        commands = submissions.commands();
        // The flag alone would not do. If the first draw is shaded by the CPU, it skips the
        // program's ranges, and a later draw of the batch would compare its own with those of the
        // old command buffer.
        bound = {};
        bound_index_type.reset();
    }
    push_draw_descriptors(draw);
    if (update(bound.pipeline, draw.pipeline))
        device.vk.vkCmdBindPipeline(commands, VK_PIPELINE_BIND_POINT_GRAPHICS, draw.pipeline);
    set_placement(draw.placement);
    set_depth_stencil(draw.depth_stencil);
    if (update(bound.blend_constant, draw.blend_constant))
        device.vk.vkCmdSetBlendConstants(commands, draw.blend_constant.data());
    set_color_output(draw.output);
    draw_vertices(draw.vertex_input);
    ++submissions.counts().draws;
}

void DrawRecorder::push_draw_descriptors(const RecordedDraw& draw) {
    DescriptorWrites writes;
    for (u32 unit = 0; unit < gpu::texture_unit_count; ++unit) {
        // Kept out of the condition below, where `||` would skip this update whenever the sampler
        // differs, and `bound` would keep an old view.
        const bool other_view = update(bound.views[unit], draw.views[unit]);
        if (update(bound.samplers[unit], draw.samplers[unit]) || other_view)
            writes.add(draw_binding::first_texture + unit, draw.samplers[unit], draw.views[unit]);
    }
    const auto bind = [&](u32 binding, BufferRange& held, const BufferRange& wanted) {
        if (update(held, wanted)) writes.add(binding, wanted);
    };
    bind(draw_binding::fragment_block, bound.fragment_block, draw.fragment_block);
    bind(draw_binding::lookup_tables, bound.lookup_tables, draw.lookup_tables);
    // CPU-shaded draws leave these bindings alone, so what an earlier draw of the batch pushed
    // still counts as bound.
    if (const VertexInput& input = draw.vertex_input; input.shaded_on_gpu()) {
        bind(draw_binding::program, bound.vertex_input.program, input.program);
        bind(draw_binding::shading, bound.vertex_input.shading, input.shading);
        bind(draw_binding::inputs, bound.vertex_input.vertices, input.vertices);
    }
    writes.push(device, commands, layout);
}

void DrawRecorder::set_placement(const Placement& placement) {
    const auto& vk = device.vk;
    Placement& held = bound.placement;
    // `update` has already copied the new value into `held`, so its address can go to Vulkan.
    if (update(held.viewport, placement.viewport)) vk.vkCmdSetViewport(commands, 0, 1, &held.viewport);
    if (update(held.scissor, placement.scissor)) vk.vkCmdSetScissor(commands, 0, 1, &held.scissor);
    if (update(held.cull_mode, placement.cull_mode)) vk.vkCmdSetCullMode(commands, held.cull_mode);
}

void DrawRecorder::set_depth_stencil(const DepthStencilState& state) {
    constexpr VkStencilFaceFlags faces = VK_STENCIL_FACE_FRONT_AND_BACK;
    const auto& vk = device.vk;
    DepthStencilState& held = bound.depth_stencil;
    if (update(held.depth_test, state.depth_test)) vk.vkCmdSetDepthTestEnable(commands, held.depth_test);
    if (update(held.depth_compare, state.depth_compare))
        vk.vkCmdSetDepthCompareOp(commands, held.depth_compare);
    if (update(held.depth_write, state.depth_write)) vk.vkCmdSetDepthWriteEnable(commands, held.depth_write);
    if (update(held.stencil_test, state.stencil_test))
        vk.vkCmdSetStencilTestEnable(commands, held.stencil_test);
    // The stencil values are compared as one, so a new reference alone sends all four commands.
    // They are sent even while the stencil test is off, which keeps `bound` true to the command
    // buffer.
    if (!update(held.stencil, state.stencil)) return;

    const VkStencilOpState& stencil = state.stencil;
    vk.vkCmdSetStencilOp(commands, faces, stencil.failOp, stencil.passOp, stencil.depthFailOp,
                         stencil.compareOp);
    vk.vkCmdSetStencilCompareMask(commands, faces, stencil.compareMask);
    vk.vkCmdSetStencilWriteMask(commands, faces, stencil.writeMask);
    vk.vkCmdSetStencilReference(commands, faces, stencil.reference);
}

void DrawRecorder::set_color_output(const ColorOutput& output) {
    const auto& vk = device.vk;
    // Without `dynamic_blend` these values are compiled into the pipeline by way of
    // `compiled_output`, and the test stops before `update`.
    if (device.dynamic_blend && update(bound.output.blend_function, output.blend_function)) {
        const VkBool32 blends = output.blend_function.has_value();
        const VkColorBlendEquationEXT equation = blend_equation(output.blend_function);
        vk.vkCmdSetColorBlendEnableEXT(commands, 0, 1, &blends);
        vk.vkCmdSetColorBlendEquationEXT(commands, 0, 1, &equation);
    }
    if (device.dynamic_blend && update(bound.output.write_mask, output.write_mask)) {
        const VkColorComponentFlags mask = output.write_mask;
        vk.vkCmdSetColorWriteMaskEXT(commands, 0, 1, &mask);
    }
    if (device.dynamic_logic_op && update(bound.output.logic_op, output.logic_op)) {
        // A logic op is passed even when it is `off`, as the enable flag decides whether it
        // counts.
        vk.vkCmdSetLogicOpEnableEXT(commands, output.logic_op != gpu::LogicOp::off);
        vk.vkCmdSetLogicOpEXT(commands, logic_op(output.logic_op));
    }
}

void DrawRecorder::draw_vertices(const VertexInput& input) {
    const auto& vk = device.vk;
    if (update(bound.vertex_input.topology, input.topology))
        vk.vkCmdSetPrimitiveTopology(commands, input.topology);
    // Vertices for the GPU to shade come through the `inputs` descriptor instead. This buffer is
    // bound anew for each CPU-shaded draw, without a comparison.
    if (!input.shaded_on_gpu())
        vk.vkCmdBindVertexBuffers(commands, 0, 1, &input.vertices.buffer, &input.vertices.offset);
    if (!input.indices) return vk.vkCmdDraw(commands, input.count, 1, 0, 0);

    // The whole ring is bound as the index buffer, so this is only needed again when the indices' type
    // changes.
    const auto [offset, type] = *input.indices;
    if (update(bound_index_type, std::optional(type)))
        vk.vkCmdBindIndexBuffer(commands, submissions.ring().buffer(), 0, type);
    // The first index counts indices and not bytes: offset 4096 becomes 2048 for 16-bit indices
    // and 1024 for 32-bit ones. The offset must therefore be a multiple of the index size.
    vk.vkCmdDrawIndexed(commands, input.count, 1,
                        static_cast<u32>(offset / (type == VK_INDEX_TYPE_UINT16 ? 2 : 4)), 0, 0);
}

} // namespace display
