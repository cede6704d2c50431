// All that the commands of one draw are made from. Its ranges hold for the batch in which it was prepared, so
// it can be recorded at once, and again later for the picture between two frames.
#pragma once

#include "display/hardware/pipelines/key.h"
#include "display/hardware/textures/textures.h"

namespace display {

struct BufferRange {
    VkBuffer buffer = VK_NULL_HANDLE;
    u64 offset = 0, size = 0;

    bool operator==(const BufferRange&) const = default;
};

inline BufferRange range_of(const UploadSpace& space) {
    return {space.buffer, space.offset, space.bytes.size()};
}

struct IndexRange {
    u64 offset = 0; ///< in the upload ring
    VkIndexType type = VK_INDEX_TYPE_UINT16;
};

struct VertexInput {
    /// Both empty when the CPU has shaded the vertices.
    BufferRange program, shading;
    /// What the program fetches from, or the shaded vertices.
    BufferRange vertices;
    std::optional<IndexRange> indices;
    u32 count = 0; ///< of indices, or without those of vertices
    VkPrimitiveTopology topology = VK_PRIMITIVE_TOPOLOGY_TRIANGLE_LIST;

    bool shaded_on_gpu() const { return program.size != 0; }
};

/// In pixels of the surfaces' images.
struct Placement {
    VkViewport viewport{};
    VkRect2D scissor{};
    VkCullModeFlags cull_mode = VK_CULL_MODE_NONE;
};

struct DepthStencilState {
    bool depth_test = false, depth_write = false;
    VkCompareOp depth_compare = VK_COMPARE_OP_ALWAYS;
    bool stencil_test = false;
    VkStencilOpState stencil{};
};

struct RecordedDraw {
    VkPipeline pipeline = VK_NULL_HANDLE;
    TextureViews views{};
    std::array<VkSampler, gpu::texture_unit_count> samplers{};
    BufferRange fragment_block, lookup_tables;
    VertexInput vertex_input;

    Placement placement;
    DepthStencilState depth_stencil;
    ColorOutput output;
    std::array<f32, 4> blend_constant{};
};

} // namespace display
