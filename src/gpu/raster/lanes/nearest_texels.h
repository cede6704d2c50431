// Finds the nearest texel for each pixel of a triangle. Where two texels meet right on a pixel's centre, the
// pixel shows the right one, or the upper one. Triangles treat their edges the same way: a pixel whose centre
// lies on an edge belongs to the triangle to the right or above. So a picture never shows texels from behind
// its end, nor its border.
#pragma once

#include "gpu/fragment/texture_unit.h"
#include "gpu/raster/lanes/vectors.h"
#include "gpu/raster/triangle_setup.h"

namespace gpu {

namespace {

/// The coordinates of one texture unit, taken slightly to the right of each pixel's centre, or above it.
class NearestTexels {
public:
    void start_triangle(const TriangleSetup& triangle, u32 set, bool projective) {
        const auto values_at = [&](const WindowVertex* v) {
            return Values{v->uv[set][0], v->uv[set][1], projective ? v->uv0_w : v->inv_w};
        };
        const auto& [a, b, c] = triangle.vertices;
        first = values_at(a);
        to_second = values_at(b) - first;
        to_third = values_at(c) - first;
        is_flat = (to_second[divisor] == 0) & (to_third[divisor] == 0);
        const f32 w = 1 / first[divisor];
        add_step(triangle);
        if (!is_flat) return;
        first *= w;
        to_second *= w;
        to_third *= w;
    }

    /// Only the differences from the first corner are weighed, for the same reason as in
    /// `GroupSample::depth`. `divisors` are the values at the pixels' centres.
    Floats coordinate(u32 axis, const std::array<Floats, 3>& weights, Floats divisors) const {
        const Floats value = first[axis] + (weights[1] * to_second[axis] + weights[2] * to_third[axis]);
        return is_flat ? value : value / (divisors + divisor_step[axis]);
    }

private:
    /// u, v and what both are divided by.
    using Values [[gnu::vector_size(16)]] = f32;
    using Choice [[gnu::vector_size(16)]] = i32;
    static constexpr u32 divisor = 2;

    static Values divisor_of(Values values) {
        return __builtin_shuffle(values, Choice{divisor, divisor, divisor, divisor});
    }

    /// Whether `slope` counts as none beside `other`. The limit is what a picture 1024 pixels wide has when
    /// one of its corners is off by 1/16 pixel.
    static Choice is_small(Values slope, Values other) {
        const auto size = [](Values x) { return Values(Choice(x) & 0x7FFFFFFF); };
        const Choice small = size(slope) * 16384 <= size(other);
        return small & __builtin_shuffle(small, Choice{divisor, divisor, divisor, divisor});
    }

    /// Moves the point at which the coordinates are taken. Corners lie on 1/16 pixel, so an upright edge of
    /// the picture is either on a pixel's centre or further off than 1/64 pixel, and the point can move that
    /// far. A slanted edge passes centres at any distance, and such a step could lead across it, so there it
    /// is much smaller.
    void add_step(const TriangleSetup& triangle) {
        const std::array<Edge, 3>& edges = triangle.edges;
        const auto slope = [&](i64 second, i64 third) {
            return static_cast<f32>(second) * to_second + static_cast<f32>(third) * to_third;
        };
        const Values right = slope(-edges[1].dy, -edges[2].dy), up = slope(edges[1].dx, edges[2].dx);
        const Choice is_upright = is_small(right, up) | is_small(up, right);
        const f32 pixel = subpixels * triangle.inverse_area;
        const Values upright_step = (right + up) * (pixel / 64), slanted_step = right * (pixel / 4096);
        first += is_upright ? upright_step : slanted_step;
        divisor_step = is_upright ? divisor_of(upright_step) : divisor_of(slanted_step);
    }

    Values first, to_second, to_third, divisor_step;
    bool is_flat; ///< all corners have the same divisor, and the coordinates are divided by it already
};

} // namespace

} // namespace gpu
