// What is worked out once for a triangle before its pixels are walked: the pixels it may cover, and its three
// edge functions in exact integers.
#pragma once

#include <array>

#include "gpu/raster/vertex.h"
#include "gpu/raster/viewport.h"

/// Window positions are whole numbers of these.
inline constexpr i64 subpixels = 16;

using TriangleVertices = std::array<const WindowVertex*, 3>;

/// Positive inside the triangle: dx * (py - y) - dy * (px - x) at the point (px, py). All in subpixels.
struct Edge {
    i64 x, y, dx, dy;
    bool owns_ties; ///< a pixel centre exactly on the edge is covered; of two neighbours exactly one says so
};

struct TriangleSetup {
    TriangleVertices vertices; ///< in clockwise order
    std::array<Edge, 3> edges; ///< each weighs the vertex of its index, and lies opposite it
    std::array<f32, 3>
        quaternion_sign; ///< q and -q are the same rotation; the ones near vertex 0's are blended
    f32 inverse_area;    ///< turns edge values into weights
    std::array<f32, 3> weight_step_x, weight_step_y; ///< from one pixel to the next
    bool is_far;                                     ///< edge values may not fit a double exactly
};

inline TriangleVertices triangle_vertices(const AssembledTriangles& triangles, size_t number) {
    const u32* indices = &triangles.indices[3 * number];
    return {&triangles.vertices[indices[0]], &triangles.vertices[indices[1]],
            &triangles.vertices[indices[2]]};
}

inline bool is_empty(const PixelRectangle& box) {
    return box.x0 >= box.x1 || box.y0 >= box.y1;
}

/// The pixels of `limit` whose centres lie in the triangle's bounding box. `limit` must not be negative.
PixelRectangle bounding_pixels(const TriangleVertices& vertices, const PixelRectangle& limit);

/// False for a triangle without area.
bool set_up_triangle(TriangleVertices vertices, TriangleSetup& setup);

/// `box` without the columns to the left and right that the triangle surely misses in its rows.
PixelRectangle trim_columns(const TriangleSetup& setup, PixelRectangle box);

/// The edge's value at the centre of pixel (x, y), rounded once. Slow, but right for far triangles too.
f32 far_edge_value(const Edge& edge, i32 x, i32 y);
