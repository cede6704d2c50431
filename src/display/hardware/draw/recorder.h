// Writes draws into the open render pass. It remembers what the command buffer has bound and sets only what
// differs, so that a run of like draws costs little more than its draw commands.
#pragma once

#include "display/hardware/draw/recorded_draw.h"

namespace display {

class DrawRecorder {
public:
    DrawRecorder(const RendererDevice& on, Submissions& batches, VkPipelineLayout draw_layout)
        : device(on), submissions(batches), layout(draw_layout) {}

    void record(const RecordedDraw& draw);

private:
    void push_draw_descriptors(const RecordedDraw& draw);
    void set_placement(const Placement& placement);
    void set_depth_stencil(const DepthStencilState& state);
    void set_color_output(const ColorOutput& output);
    void draw_vertices(const VertexInput& input);

    /// Takes `wanted` over, and says whether the command buffer has to be told.
    template <class T> bool update(T& held, const T& wanted);

    const RendererDevice& device;
    Submissions& submissions;
    const VkPipelineLayout layout;

    std::optional<u64> batch;
    VkCommandBuffer commands = VK_NULL_HANDLE;
    bool first_of_batch = false;
    RecordedDraw bound;
    std::optional<VkIndexType> bound_index_type;
};

} // namespace display
