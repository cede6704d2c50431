#include "gpu/raster/triangle_setup.h"

#include <algorithm>
#include <cmath>

namespace gpu {

namespace {

__extension__ using i128 = __int128;

/// Nothing clips x and y, so a vertex with a tiny w can lie anywhere. Up to `near_limit`, the values of an
/// edge fit the 53 bits of a double. Positions are cut at `far_limit`, so that the values fit 128 bits.
constexpr f32 near_limit = 0x1p24f;
constexpr f32 far_limit = 0x1p61f;

struct Point {
    i64 x, y;
};

i64 to_subpixels(f32 coordinate, bool& is_far) {
    const f32 scaled = coordinate * subpixels;
    if (std::abs(scaled) <= near_limit) return static_cast<i64>(scaled);
    is_far = true;
    return std::isnan(scaled) ? 0 : static_cast<i64>(std::clamp(scaled, -far_limit, far_limit));
}

/// Twice the signed area; positive for counter-clockwise points.
template <class Wide> f32 orientation(Point a, Point b, Point c) {
    return static_cast<f32>(Wide{b.x - a.x} * (c.y - a.y) - Wide{c.x - a.x} * (b.y - a.y));
}

Edge edge_between(Point from, Point to) {
    // An edge has them if it runs upwards, or if it is level and runs to the left.
    const bool owns_ties = from.y < to.y + (from.x > to.x ? 1 : 0);
    return {to.x, to.y, from.x - to.x, from.y - to.y, owns_ties};
}

f32 sign_towards(const std::array<f32, 4>& a, const std::array<f32, 4>& b) {
    return a[0] * b[0] + a[1] * b[1] + a[2] * b[2] + a[3] * b[3] < 0 ? -1.0f : 1.0f;
}

i64 pixel_center(i32 pixel) {
    return pixel * subpixels + subpixels / 2;
}

} // namespace

[[gnu::flatten]] bool set_up_triangle(const TriangleVertices& vertices, TriangleSetup& setup) {
    bool is_far = false;
    const auto point = [&](const WindowVertex* v) {
        return Point{to_subpixels(v->x, is_far), to_subpixels(v->y, is_far)};
    };
    const Point a = point(vertices[0]), b = point(vertices[1]), c = point(vertices[2]);
    const f32 area = is_far ? orientation<i128>(a, b, c) : orientation<i64>(a, b, c);
    if (area == 0) return false;

    const bool reversed = area > 0;
    const WindowVertex *second = vertices[reversed ? 2 : 1], *third = vertices[reversed ? 1 : 2];
    const Point p = reversed ? c : b, q = reversed ? b : c;
    setup = {.vertices = {vertices[0], second, third},
             .edges = {edge_between(p, q), edge_between(q, a), edge_between(a, p)},
             .quaternion_sign = {1, sign_towards(second->quaternion, vertices[0]->quaternion),
                                 sign_towards(third->quaternion, vertices[0]->quaternion)},
             .inverse_area = 1 / std::abs(area),
             .is_far = is_far};
    return true;
}

PixelRectangle trim_columns(const TriangleSetup& setup, PixelRectangle box) {
    if (setup.is_far) return box;
    for (const Edge& edge : setup.edges) {
        if (edge.dy == 0) continue;
        // The edge's values are largest in this row, and there they reach 0 at this column.
        const i64 row = pixel_center(edge.dx > 0 ? box.y1 - 1 : box.y0);
        const i64 crossing = (edge.x + edge.dx * (row - edge.y) / edge.dy) / subpixels;
        if (edge.dy > 0)
            box.x1 = static_cast<i32>(std::clamp<i64>(crossing + 1, box.x0, box.x1));
        else
            box.x0 = static_cast<i32>(std::clamp<i64>(crossing - 1, box.x0, box.x1));
    }
    return box;
}

f32 far_edge_value(const Edge& edge, i32 x, i32 y) {
    return static_cast<f32>(i128{edge.dx} * (pixel_center(y) - edge.y) -
                            i128{edge.dy} * (pixel_center(x) - edge.x));
}

} // namespace gpu
