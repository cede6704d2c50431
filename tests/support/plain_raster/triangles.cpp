/*
 * Draws triangles pixel by pixel, with no concern for speed. `draw_plainly` decodes the enabled
 * textures once, then takes the indices three at a time; `set_up` snaps the corners to a grid of
 * sixteenths and fixes their order, and `draw_triangle` tests each pixel centre in the bounding
 * box against the three edges. The edge values double as the weights from which a `Fragment`
 * interpolates everything else. Depth is worked out first, and the colour is left to a callable
 * that goes to `merge` with it.
 */
#include <algorithm>

#include "base/sat.h"
#include "gpu/formats/tiling.h"
#include "support/plain_raster/stages.h"

using namespace gpu;

namespace plain {
namespace {

__extension__ using i128 = __int128;
using Textures = std::array<std::optional<Texture>, 3>;

struct Triangle {
    std::array<WindowVertex, 3> v;
    std::array<i64, 3> x, y;
    f32 inverse_area;

    // The order of the sum matters: floats are rounded after each addition, so another order can
    // change the last bit.
    f32 blend(const Vec3& weights, auto attribute) const {
        return weights[0] * attribute(v[0]) + weights[2] * attribute(v[2]) + weights[1] * attribute(v[1]);
    }

    /// The weight of the vertex opposite the edge from `p` to `q`. Nothing outside that edge.
    std::optional<f32> weight(int p, int q, i64 px, i64 py) const {
        const i128 e = i128{y[p] - y[q]} * (x[q] - px) + i128{py - y[q]} * (x[p] - x[q]);
        // Two triangles that share an edge run along it in opposite directions, so exactly one of
        // them owns its ties. From (0, 16) to (16, 0), the centre (8, 8) gives 128 - 128 = 0;
        // since 16 is not below 0 the pixel is left out here, and the neighbour takes it.
        const bool owns_ties = y[p] < y[q] || (y[p] == y[q] && x[p] > x[q]);
        if (e < 0 || (e == 0 && !owns_ties)) return std::nullopt;
        return (e == static_cast<i64>(e) ? static_cast<f32>(static_cast<i64>(e)) : static_cast<f32>(e)) *
               inverse_area;
    }

    Vec3 slopes(const std::array<i64, 3>& c, f32 step) const {
        return {step * (c[1] - c[2]) * inverse_area, step * (c[2] - c[0]) * inverse_area,
                step * (c[0] - c[1]) * inverse_area};
    }
};

std::optional<Triangle> set_up(std::array<WindowVertex, 3> v) {
    Triangle t{v};
    for (int k = 0; k < 3; ++k) {
        f32 agreement = 0;
        for (int c = 0; c < 4; ++c) agreement += v[k].quaternion[c] * v[0].quaternion[c];
        // A quaternion and its negative are the same rotation, but a blend of opposite signs could
        // pass close to zero. Each one is turned to agree with the first vertex.
        for (f32& component : t.v[k].quaternion) component = agreement < 0 ? -component : component;
        t.x[k] = base::sat<i64>(16 * v[k].x);
        t.y[k] = base::sat<i64>(16 * v[k].y);
    }
    const i128 area = i128{t.x[1] - t.x[0]} * (t.y[2] - t.y[0]) - i128{t.x[2] - t.x[0]} * (t.y[1] - t.y[0]);
    // Tested after the snapping, so a sliver that collapses on the grid is dropped as well. Past
    // this point the reciprocal is finite.
    if (area == 0) return std::nullopt;
    // Both windings are drawn. The swap brings them to the one order in which `weight` is positive
    // inside, and positions must move together with their vertices.
    if (area > 0) {
        std::swap(t.v[1], t.v[2]);
        std::swap(t.x[1], t.x[2]);
        std::swap(t.y[1], t.y[2]);
    }
    t.inverse_area = 1 / std::abs(static_cast<f32>(area));
    return t;
}

struct Fragment {
    const Gpu& gpu;
    const Triangle& triangle;
    Vec3 weights;
    f32 w;

    // Multiplying by `w` undoes a division by w, so this is correct in perspective for vertex
    // values that already carry that division.
    f32 interpolate(auto attribute) const { return triangle.blend(weights, attribute) * w; }

    template <size_t N> std::array<f32, N> interpolate_all(std::array<f32, N> WindowVertex::*member) const {
        std::array<f32, N> result;
        for (size_t k = 0; k < N; ++k) result[k] = interpolate([&](auto& v) { return (v.*member)[k]; });
        return result;
    }

    static auto coordinate(u32 set, u32 axis) {
        return [=](const WindowVertex& v) { return v.uv[set][axis]; };
    }

    /// The value that textures are read at: not at the pixel's centre, but 1/64 pixel to the right and above,
    /// or far less where texels are slanted.
    f32 beside_centre(auto value, auto divisor) const {
        const std::array<WindowVertex, 3>& v = triangle.v;
        const f32 pixel = 16 * triangle.inverse_area;
        const auto slope = [&](auto of, const std::array<i64, 3>& c) {
            return (c[2] - c[0]) * (of(v[1]) - of(v[0])) + (c[0] - c[1]) * (of(v[2]) - of(v[0]));
        };
        const f32 right = -slope(value, triangle.y), up = slope(value, triangle.x);
        const f32 divisor_right = -slope(divisor, triangle.y), divisor_up = slope(divisor, triangle.x);
        const auto is_small = [](f32 a, f32 b) { return std::abs(a) * 16384 <= std::abs(b); };
        // Upright means that the value and its divisor both change almost only along the same
        // screen axis, by a ratio of 16384 or more. Otherwise the step is 1/4096 pixel, and to the
        // right only.
        const bool is_upright = (is_small(right, up) && is_small(divisor_right, divisor_up)) ||
                                (is_small(up, right) && is_small(divisor_up, divisor_right));
        const auto step = [&](f32 a, f32 b) {
            return is_upright ? (a + b) * (pixel / 64) : a * (pixel / 4096);
        };
        // With the same divisor at all three corners, its reciprocal is applied to each term
        // before the sum, which rounds differently from one division at the end.
        const bool is_flat = divisor(v[1]) == divisor(v[0]) && divisor(v[2]) == divisor(v[0]);
        const f32 w = is_flat ? 1 / divisor(v[0]) : 1, first = value(v[0]);
        const f32 sum = (first + step(right, up)) * w +
                        (weights[1] * ((value(v[1]) - first) * w) + weights[2] * ((value(v[2]) - first) * w));
        return is_flat ? sum : sum / (triangle.blend(weights, divisor) + step(divisor_right, divisor_up));
    }

    Vec4 sample(const Texture& texture, u32 set, bool projective) const {
        const auto q = [&](const WindowVertex& v) { return projective ? v.uv0_w : v.inv_w; };
        std::array<f32, 2> uv, nearest;
        Vec4 slopes{};
        for (u32 axis = 0; axis < 2; ++axis) {
            nearest[axis] = beside_centre(coordinate(set, axis), q);
            uv[axis] = interpolate(coordinate(set, axis));
            if (projective) uv[axis] /= interpolate(q);
            for (u32 along = 0; along < 2 && texture.is_mipmapped(); ++along) {
                const Vec3 step =
                    along == 0 ? triangle.slopes(triangle.y, -16) : triangle.slopes(triangle.x, 16);
                // The quotient rule: the change of a / q is (change of a - a / q * change of q) /
                // q, and `uv` is already a / q. Entries 0 and 1 hold the step to the right, 2 and
                // 3 the step up.
                slopes[2 * along + axis] =
                    (triangle.blend(step, coordinate(set, axis)) - uv[axis] * triangle.blend(step, q)) /
                    triangle.blend(weights, q);
            }
        }
        return texture.sample(uv, nearest, slopes);
    }

    Vec4 shade(const Textures& textures) const {
        const Registers& r = gpu.registers;
        TextureColors colors{opaque_black, opaque_black, opaque_black, opaque_black};
        for (u32 unit = 0; unit < 3; ++unit) {
            if (textures[unit])
                colors[unit] = sample(*textures[unit], unit == 2 && bit(r[0x080], 13) ? 1 : unit,
                                      unit == 0 && bits(r[0x083], 28, 3) == 3);
        }
        if (bit(r[0x080], 10)) {
            const u32 set = bit(r[0x080], 9) ? 2 : bits(r[0x080], 8, 1);
            colors[3] = procedural(gpu, interpolate(coordinate(set, 0)), interpolate(coordinate(set, 1)));
        }
        Vec4 primary = interpolate_all(&WindowVertex::color);
        for (f32& channel : primary) channel = clamp(channel);
        Lighting lighting{primary, opaque_black};
        if (bit(r[0x08F], 0) && !bit(r[0x1C6], 0))
            lighting = light(gpu, interpolate_all(&WindowVertex::quaternion),
                             interpolate_all(&WindowVertex::view), colors);
        return combine(r, primary, colors, lighting);
    }
};

/// The pixels from `first` to `end` that the three coordinates span.
std::pair<i32, i32> span_of(const std::array<i64, 3>& c, i32 first, i32 end) {
    const auto [low, high] = std::minmax({c[0], c[1], c[2]});
    // The end is exclusive: coordinates from 40 to 100 sixteenths give pixels 2 to 6, hence 2 and
    // 7.
    return {std::max(first, base::sat<i32>(low / 16)), std::min(end, base::sat<i32>(high / 16 + 1))};
}

void draw_triangle(const Gpu& gpu, std::span<u8> vram, const DrawArea& area, const Textures& textures,
                   const Triangle& t, RasterStats& stats) {
    const DepthMap map = depth_map_config(gpu.registers);
    const auto [x0, x1] = span_of(t.x, area.rectangle.x0, area.rectangle.x1);
    const auto [y0, y1] = span_of(t.y, area.rectangle.y0, area.rectangle.y1);
    for (i32 y = y0; y < y1; ++y) {
        for (i32 x = x0; x < x1; ++x) {
            const i64 px = 16 * x + 8, py = 16 * y + 8;
            const auto a = t.weight(1, 2, px, py), b = t.weight(2, 0, px, py), c = t.weight(0, 1, px, py);
            if (!a || !b || !c) continue;
            const Vec3 weights{*a, *b, *c};
            const f32 inv_w = t.blend(weights, [](auto& v) { return v.inv_w; });
            if (std::abs(inv_w) < 1e-8f) continue;
            const Fragment fragment{gpu, t, weights, 1 / inv_w};
            // Depth is linear on the screen and takes no `w`. Adding differences to the first
            // corner's depth gives a triangle of constant depth exactly that value at every pixel.
            const f32 z0 = t.v[0].depth, z = z0 + (*b * (t.v[1].depth - z0) + *c * (t.v[2].depth - z0));
            f32 depth = z * map.scale + map.offset;
            if (map.w_buffer) depth *= fragment.w;
            // Rows are counted from the other end in memory, hence the flipped y. Textures are
            // sampled and light is computed only when `merge` calls the lambda.
            merge(
                gpu, vram, tiled_pixel_index(x, area.height - 1 - y, area.width),
                std::clamp(depth, 0.0f, 1.0f), [&] { return fragment.shade(textures); }, stats);
        }
    }
}

} // namespace
} // namespace plain

RasterStats draw_plainly(const Gpu& gpu, std::span<u8> vram, const DrawArea& area,
                         const AssembledTriangles& triangles) {
    plain::Textures textures;
    for (u32 unit = 0; unit < textures.size(); ++unit) {
        if (bit(gpu.registers[0x080], unit)) textures[unit].emplace(gpu.registers, vram, unit);
    }
    RasterStats stats;
    // The number of indices must be a multiple of three, as each step reads three without a
    // further check.
    for (size_t k = 0; k < triangles.indices.size(); k += 3) {
        const auto corner = [&](size_t n) { return triangles.vertices[triangles.indices[k + n]]; };
        if (const auto triangle = plain::set_up({corner(0), corner(1), corner(2)}))
            plain::draw_triangle(gpu, vram, area, textures, *triangle, stats);
    }
    return stats;
}
