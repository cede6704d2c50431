#include "gpu/raster/triangle_setup.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

namespace {

__extension__ using i128 = __int128;

/// Nothing clips x and y, so a vertex with a tiny w lands anywhere. Up to the first limit an edge value fits
/// the 53 bits of a double; positions are cut at the second so that it fits 128 bits.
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
template <class Wide> f32 orientation(const std::array<Point, 3>& p) {
    return static_cast<f32>(Wide{p[1].x - p[0].x} * (p[2].y - p[0].y) -
                            Wide{p[2].x - p[0].x} * (p[1].y - p[0].y));
}

Edge edge_between(Point from, Point to) {
    const bool owns_ties = from.y < to.y || (from.y == to.y && from.x > to.x);
    return {to.x, to.y, from.x - to.x, from.y - to.y, owns_ties};
}

f32 sign_towards(const std::array<f32, 4>& a, const std::array<f32, 4>& b) {
    return a[0] * b[0] + a[1] * b[1] + a[2] * b[2] + a[3] * b[3] < 0 ? -1.0f : 1.0f;
}

/// The pixels of [first, end) whose centres lie between the coordinates. A NaN among them is ignored.
std::pair<i32, i32> centres_between(std::array<f32, 3> coordinates, i32 first, i32 end) {
    f32 low = static_cast<f32>(end), high = static_cast<f32>(first);
    for (const f32 coordinate : coordinates) {
        low = std::min(low, coordinate);
        high = std::max(high, coordinate);
    }
    const auto lowest = static_cast<u32>(std::max(low, static_cast<f32>(first)) * subpixels);
    const auto highest = static_cast<u32>(std::min(high, static_cast<f32>(end)) * subpixels);
    return {(lowest + subpixels / 2 - 1) / subpixels, (highest + subpixels / 2) / subpixels};
}

i64 pixel_centre(i32 pixel) {
    return pixel * subpixels + subpixels / 2;
}

} // namespace

PixelRectangle bounding_pixels(const TriangleVertices& v, const PixelRectangle& limit) {
    const auto [x0, x1] = centres_between({v[0]->x, v[1]->x, v[2]->x}, limit.x0, limit.x1);
    const auto [y0, y1] = centres_between({v[0]->y, v[1]->y, v[2]->y}, limit.y0, limit.y1);
    return {x0, y0, x1, y1};
}

bool set_up_triangle(TriangleVertices vertices, TriangleSetup& setup) {
    bool is_far = false;
    std::array<Point, 3> points;
    for (size_t k = 0; k < points.size(); ++k)
        points[k] = {to_subpixels(vertices[k]->x, is_far), to_subpixels(vertices[k]->y, is_far)};

    const f32 area = is_far ? orientation<i128>(points) : orientation<i64>(points);
    if (area == 0) return false;
    if (area > 0) {
        std::swap(points[1], points[2]);
        std::swap(vertices[1], vertices[2]);
    }
    setup.vertices = vertices;
    setup.edges = {edge_between(points[1], points[2]), edge_between(points[2], points[0]),
                   edge_between(points[0], points[1])};
    setup.quaternion_sign = {1, sign_towards(vertices[1]->quaternion, vertices[0]->quaternion),
                             sign_towards(vertices[2]->quaternion, vertices[0]->quaternion)};
    setup.inverse_area = 1 / std::abs(area);
    for (size_t k = 0; k < points.size(); ++k) {
        setup.weight_step_x[k] = static_cast<f32>(-setup.edges[k].dy) * subpixels * setup.inverse_area;
        setup.weight_step_y[k] = static_cast<f32>(setup.edges[k].dx) * subpixels * setup.inverse_area;
    }
    setup.is_far = is_far;
    return true;
}

PixelRectangle trim_columns(const TriangleSetup& setup, PixelRectangle box) {
    if (setup.is_far) return box;
    for (const Edge& edge : setup.edges) {
        if (edge.dy == 0) continue;
        // In the row where the edge's value is largest, it is 0 at this column.
        const i64 row = pixel_centre(edge.dx > 0 ? box.y1 - 1 : box.y0);
        const i64 crossing = (edge.x + edge.dx * (row - edge.y) / edge.dy) / subpixels;
        if (edge.dy > 0)
            box.x1 = static_cast<i32>(std::clamp<i64>(crossing + 1, box.x0, box.x1));
        else
            box.x0 = static_cast<i32>(std::clamp<i64>(crossing - 1, box.x0, box.x1));
    }
    return box;
}

f32 far_edge_value(const Edge& edge, i32 x, i32 y) {
    return static_cast<f32>(i128{edge.dx} * (pixel_centre(y) - edge.y) -
                            i128{edge.dy} * (pixel_centre(x) - edge.x));
}
