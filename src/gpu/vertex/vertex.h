// A vertex after shading, and after the viewport transform. The hardware renderer uploads both as they lie in
// memory.
#pragma once

#include <array>

#include "base/frame_vector.h"

namespace gpu {

inline constexpr size_t vertex_components = 22;

/// A pixel's side has this many; window positions are whole numbers of them.
inline constexpr i64 subpixels = 16;

/// `position` is in clip space.
struct ShadedVertex {
    std::array<f32, 4> position, color, quaternion;
    std::array<std::array<f32, 2>, 3> uv;
    std::array<f32, 3> view;
    f32 uv0_w;
};

/// x and y are multiples of 1/16 pixel and depth is z/w. All attributes are multiplied by 1/w.
struct WindowVertex {
    std::array<f32, 4> color, quaternion;
    std::array<std::array<f32, 2>, 3> uv;
    f32 x, y, depth, inv_w;
    std::array<f32, 3> view;
    f32 uv0_w;
};

static_assert(sizeof(ShadedVertex) == vertex_components * sizeof(f32));
static_assert(sizeof(WindowVertex) == vertex_components * sizeof(f32));

struct AssembledTriangles {
    base::FrameVector<WindowVertex> vertices;
    base::FrameVector<u32> indices; ///< three a triangle
    u64 input_triangles = 0;        ///< before clipping and culling
    u32 clipped = 0;                ///< triangles that clipping dropped whole
    u32 culled = 0;
};

} // namespace gpu
