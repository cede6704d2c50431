// What is worked out once for a triangle before its pixels are walked: the pixels it may cover, and its three
// edge functions in exact integers.
#pragma once

#include <array>

#include "gpu/triangles/viewport.h"
#include "gpu/vertex/vertex.h"

namespace gpu {

using TriangleVertices = std::array<const WindowVertex*, 3>;

/// One side of a triangle. Its value at a point (px, py) is dx * (py - y) - dy * (px - x), which is positive
/// inside the triangle. All in subpixels.
struct Edge {
    i64 x, y, dx, dy;
    bool owns_ties; ///< a centre right on the edge is covered; true in one of the two triangles that share it
};

struct TriangleSetup {
    TriangleVertices vertices; ///< in clockwise order
    std::array<Edge, 3> edges; ///< edge k lies opposite vertex k, and its value is the vertex's weight
    std::array<f32, 3>
        quaternion_sign; ///< q and -q are the same rotation; the ones near vertex 0's are blended
    f32 inverse_area;    ///< turns edge values into weights
    bool is_far;         ///< edge values may not fit a double exactly
};

inline TriangleVertices triangle_vertices(const AssembledTriangles& triangles, size_t number) {
    const u32* indices = &triangles.indices[3 * number];
    return {&triangles.vertices[indices[0]], &triangles.vertices[indices[1]],
            &triangles.vertices[indices[2]]};
}

/// The pixels of `limit`, which must not be negative, whose centres lie in the triangle's bounding box. A
/// coordinate that is NaN is ignored.
[[gnu::always_inline]] inline PixelRectangle bounding_pixels(const TriangleVertices& vertices,
                                                             const PixelRectangle& limit) {
    // All four sides at once; the upper two are negated, so that each is a minimum.
    using Sides [[gnu::vector_size(16)]] = f32;
    using WholeSides [[gnu::vector_size(16)]] = i32;
    const Sides outermost =
        __builtin_convertvector(WholeSides{limit.x0, limit.y0, -limit.x1, -limit.y1}, Sides);
    Sides sides = -Sides{outermost[2], outermost[3], outermost[0], outermost[1]};
#pragma GCC unroll 3
    for (const WindowVertex* v : vertices) {
        const Sides corner = Sides{v->x, v->y, v->x, v->y} * Sides{1, 1, -1, -1};
        sides = corner < sides ? corner : sides;
    }
    sides = sides > outermost ? sides : outermost;
    constexpr i32 whole = subpixels, half = whole / 2;
    const WholeSides in_subpixels =
        __builtin_convertvector(sides * Sides{whole, whole, -whole, -whole}, WholeSides);
    const WholeSides pixels = (in_subpixels + WholeSides{half - 1, half - 1, half, half}) / whole;
    return {pixels[0], pixels[1], pixels[2], pixels[3]};
}

/// False for a triangle without area.
bool set_up_triangle(const TriangleVertices& vertices, TriangleSetup& setup);

/// `box` without the columns to the left and right that the triangle surely misses in its rows.
PixelRectangle trim_columns(const TriangleSetup& setup, PixelRectangle box);

/// The edge's value at the centre of pixel (x, y), rounded once. Slow, but right for far triangles too.
f32 far_edge_value(const Edge& edge, i32 x, i32 y);

} // namespace gpu
