/*
 * Turns window-space triangles back into clip space and writes them, with their indices, to the
 * upload ring. `upload_index_data` returns ranges in that ring and leaves the program's range
 * empty, by which the recorder knows that no shading is left to do.
 */
#include "display/hardware/draw/shaded_vertices.h"

#include "base/bytes.h"
#include "display/hardware/pipelines/draw_shaders.h"

namespace display {

namespace {

/// Undoes the division by w, which the GPU does again to interpolate with perspective.
PassThroughVertex in_clip_space(const gpu::WindowVertex& v, const gpu::FragmentState& state) {
    // Needs `inv_w` to be nonzero.
    const f32 w = 1 / v.inv_w;
    const auto times_w = [w](const gpu::Vec4& a) {
        return gpu::Vec4{a[0] * w, a[1] * w, a[2] * w, a[3] * w};
    };
    // In a buffer 240 wide, x 60 becomes -0.5. With w 2 it is stored as -1, and the GPU's division
    // restores -0.5.
    const f32 x = 2 * v.x / static_cast<f32>(state.area.width) - 1,
              y = 2 * v.y / static_cast<f32>(state.area.height) - 1;
    // Depth is already mapped here and, unlike the other values, is not multiplied by w.
    const f32 depth = v.depth * state.depth_map.scale + state.depth_map.offset;
    return {.position = times_w({x, y, 0, 1}),
            .color = times_w(v.color),
            .texcoords01 = times_w({v.uv[0][0], v.uv[0][1], v.uv[1][0], v.uv[1][1]}),
            .texcoord2_and_depth = {v.uv[2][0] * w, v.uv[2][1] * w, depth, 0},
            .quaternion = times_w(v.quaternion),
            .view = times_w({v.view[0], v.view[1], v.view[2], v.uv0_w})};
}

} // namespace

base::Result<VertexInput> upload_index_data(UploadRing& ring, const gpu::AssembledTriangles& triangles,
                                            const gpu::FragmentState& state) {
    // Both reservations come before any copy, so a failure returns with nothing written. The
    // alignment of 4 lets the recorder turn the offset into a whole index.
    const auto indices = ring.reserve(triangles.indices.size() * sizeof(u32), 4);
    TRY(indices);
    const auto vertices = ring.reserve(triangles.vertices.size() * sizeof(PassThroughVertex), 16);
    TRY(vertices);

    std::memcpy(indices->bytes.data(), triangles.indices.data(), indices->bytes.size());
    u8* to = vertices->bytes.data();
    for (const gpu::WindowVertex& vertex : triangles.vertices) {
        base::store(to, in_clip_space(vertex, state));
        to += sizeof(PassThroughVertex);
    }
    return VertexInput{.vertices = range_of(*vertices),
                       .indices = IndexRange{indices->offset, VK_INDEX_TYPE_UINT32},
                       .count = static_cast<u32>(triangles.indices.size())};
}

} // namespace display
