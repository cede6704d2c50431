/*
 * Builds indexed window-space triangles from shaded vertices. The Assembler's constructor divides
 * each vertex that lies inside all the clip planes once and records its new number; the rest get a
 * marker. A triangle with three inside corners shares those window vertices and only has its
 * winding tested. Any other is clipped as a polygon, and its surviving corners are appended behind
 * the shared vertices. Both paths write to one index list, and triangles that go nowhere are
 * counted as culled or clipped.
 */
#include "gpu/triangles/assemble.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <tuple>

#include "gpu/formats/vectors.h"
#include "gpu/registers.h"
#include "gpu/triangles/primitives.h"

namespace gpu {

namespace {

constexpr f32 smallest_divisor = 1e-8f;
// After the first clip plane w is positive and at least about this, so 1 / w stays near or below
// 100000.
constexpr f32 nearest_w = 1e-5f;

/// A vertex is on the visible side of a plane when this is not negative.
using PlaneDistance = f32 (*)(const ShadedVertex&);

// Visible corners have w of at least nearest_w and z from -w to 0, so z / w runs from -1 to 0. The
// w plane comes first, so that the two depth planes meet corners whose w is positive. Nothing is
// clipped at the sides here.
constexpr PlaneDistance clip_planes[] = {
    [](const ShadedVertex& v) { return v.position[3] - nearest_w; },
    [](const ShadedVertex& v) { return -v.position[2]; },
    [](const ShadedVertex& v) { return v.position[2] + v.position[3]; },
};

// A vertex exactly on a plane counts as inside. A NaN in z or w fails the comparisons and sends
// the triangle to the clipping path.
bool is_inside(const ShadedVertex& v) {
    return clip_planes[0](v) >= 0 && clip_planes[1](v) >= 0 && clip_planes[2](v) >= 0;
}

/// Flat things drawn right on the near or far plane must not vanish for a rounding error.
ShadedVertex snapped_to_depth_range(ShadedVertex vertex) {
    auto& [x, y, z, w] = vertex.position;
    // w can be zero here. The infinity or NaN that results matches neither range below, so the
    // vertex stays as it is. With w = 1, a z of -1.000005 becomes -1 and lies on the plane.
    const f32 depth = z / w;
    if (depth > 0 && depth < 1e-8f)
        z = 0;
    else if (depth > -1.00001f && depth < -1)
        z = -w;
    return vertex;
}

/// Limits a corner's colour before it is blended with those of the others.
Vec4 cut_color(const Vec4& color) {
    // The sign is dropped, not cut at zero: -0.25 becomes 0.25 and -3 becomes 1.
    return std::apply([](auto... value) { return Vec4{std::min(std::abs(value), 1.0f)...}; }, color);
}

ShadedVertex prepared_for_clipping(const ShadedVertex& vertex) {
    ShadedVertex corner = snapped_to_depth_range(vertex);
    corner.color = cut_color(corner.color);
    return corner;
}

// Blends every component alike, which is right only before the division by w. The casts need a
// vertex to be exactly `vertex_components` floats. From 2 to 6 with an amount of 0.25 gives 3.
ShadedVertex between(const ShadedVertex& from, const ShadedVertex& to, f32 amount) {
    using Components = std::array<f32, vertex_components>;
    auto result = std::bit_cast<Components>(from);
    const auto target = std::bit_cast<Components>(to);
    for (size_t k = 0; k < result.size(); ++k) result[k] += amount * (target[k] - result[k]);
    return std::bit_cast<ShadedVertex>(result);
}

struct Polygon {
    // Clipping at a plane adds one corner to a convex polygon. But if rounding has dented the polygon, it can
    // have half as many again.
    std::array<ShadedVertex, 9> corners;
    size_t size = 0;

    // There is no bounds check. In the worst case, where corners alternate between the two sides,
    // three corners grow to 4, then 6, then 9 over the three planes; a fourth plane would need
    // more room.
    void add(const ShadedVertex& corner) { corners[size++] = corner; }
};

// Walks the edges in order, keeping visible corners and adding a point wherever an edge crosses
// the plane, so the winding survives.
Polygon clipped(const Polygon& polygon, PlaneDistance distance) {
    Polygon result;
    for (size_t k = 0; k < polygon.size; ++k) {
        const ShadedVertex &from = polygon.corners[k], &to = polygon.corners[(k + 1) % polygon.size];
        const f32 here = distance(from), there = distance(to);
        if (here >= 0) result.add(from);
        // The ends lie on different sides, so the divisor is not zero. Distances of 3 and -1 put
        // the new corner 0.75 of the way along.
        if ((here >= 0) != (there >= 0)) result.add(between(from, to, here / (here - there)));
    }
    return result;
}

/// `std::round`, without the call into the C library.
f32 round_half_away(f32 value) {
    // From 2^23 on a float has no fraction. The negated test also returns NaN unchanged and keeps
    // huge values away from the integer cast.
    if (!(std::abs(value) < 0x1p23f)) return value;
    // The 0.5 is a double on purpose: in single precision, 0.49999997 + 0.5 would round up to 1.
    // The cast truncates, so -2.5 goes to -3.
    return static_cast<f32>(static_cast<i32>(value + std::copysign(0.5, value)));
}

// Maps -1..1 to the viewport's side and snaps to the subpixel grid. With size 400 and origin 0,
// 0.5 lands on 300.
f32 window_coordinate(f32 normalized, f32 size, f32 origin) {
    return round_half_away(((normalized * 0.5f + 0.5f) * size + origin) * subpixels) / subpixels;
}

template <size_t N> std::array<f32, N> scaled(const std::array<f32, N>& values, f32 factor) {
    return std::apply([=](auto... value) { return std::array{value * factor...}; }, values);
}

bool has_usable_w(const ShadedVertex& vertex) {
    return !(std::abs(vertex.position[3]) < smallest_divisor);
}

// The caller must have ruled out a w near zero. Attributes divided by w vary linearly across the
// window, and dividing them by the interpolated `inv_w` restores them: with w = 2, 0.5 is stored
// as 0.25 beside an `inv_w` of 0.5.
WindowVertex divided_by_w(const ShadedVertex& vertex, const Viewport& viewport) {
    const auto [x, y, z, w] = vertex.position;
    const f32 inv_w = 1 / w;
    return {.color = scaled(cut_color(vertex.color), inv_w),
            .quaternion = scaled(vertex.quaternion, inv_w),
            .uv = {scaled(vertex.uv[0], inv_w), scaled(vertex.uv[1], inv_w), scaled(vertex.uv[2], inv_w)},
            .x = window_coordinate(x * inv_w, viewport.width, viewport.x),
            .y = window_coordinate(y * inv_w, viewport.height, viewport.y),
            .depth = z * inv_w,
            .inv_w = inv_w,
            .view = scaled(vertex.view, inv_w),
            .uv0_w = vertex.uv0_w * inv_w};
}

class Assembler {
public:
    Assembler(const Registers& registers, std::span<const ShadedVertex> draw_vertices,
              const Viewport& draw_viewport)
        : shaded(draw_vertices), viewport(draw_viewport), area(draw_area(registers, viewport)),
          cull(cull_mode(registers)) {
        result.vertices.reserve(shaded.size());
        window_numbers.reserve(shaded.size());
        for (const ShadedVertex& vertex : shaded)
            window_numbers.push_back(is_inside(vertex) ? add_window_vertex(vertex) : outside);
    }

    void add_triangle(u32 a, u32 b, u32 c) {
        const u32 first = window_numbers[a], second = window_numbers[b], third = window_numbers[c];
        if (first == outside || second == outside || third == outside)
            add_clipped_triangle({a, b, c});
        else if (is_culled(signed_area(first, second, third)))
            ++result.culled;
        else
            add_indices(first, second, third);
    }

    AssembledTriangles result;

private:
    // Marks a shaded vertex that has no window vertex of its own.
    static constexpr u32 outside = ~u32{0};

    [[gnu::flatten]] u32 add_window_vertex(const ShadedVertex& vertex) {
        WindowVertex& added = result.vertices.emplace_back(divided_by_w(vertex, viewport));
        // Mirroring y reverses the winding of every triangle, which `is_culled` makes up for.
        if (area.flipped) added.y = static_cast<f32>(area.height) - added.y;
        return static_cast<u32>(result.vertices.size() - 1);
    }

    void add_indices(u32 a, u32 b, u32 c) {
        for (const u32 index : {a, b, c}) result.indices.push_back(index);
    }

    /// Twice the area, positive when the corners run counter-clockwise.
    f32 signed_area(u32 first, u32 second, u32 third) const {
        const WindowVertex &a = result.vertices[first], &b = result.vertices[second],
                           &c = result.vertices[third];
        return (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x);
    }

    // Mode 1 keeps clockwise triangles and modes 2 and 3 counter-clockwise ones, exchanged when
    // the area is flipped. A winding of 0 counts as clockwise.
    bool is_culled(f32 winding) const {
        const bool keeps_counter_clockwise = (cull != 1) != area.flipped;
        return cull != 0 && (winding > 0) != keeps_counter_clockwise;
    }

    void add_clipped_triangle(std::array<u32, 3> numbers) {
        Polygon polygon;
        for (const u32 number : numbers) polygon.add(prepared_for_clipping(shaded[number]));
        for (const PlaneDistance plane : clip_planes) {
            if (polygon.size >= 3) polygon = clipped(polygon, plane);
        }
        const std::span corners(polygon.corners.data(), polygon.size);
        // Rounding in the blend can leave a corner's w closer to zero than the plane allows. One
        // such corner drops the whole triangle, before anything is added to the result.
        if (corners.size() < 3 || !std::all_of(corners.begin(), corners.end(), has_usable_w)) {
            ++result.clipped;
            return;
        }
        const auto first = static_cast<u32>(result.vertices.size());
        for (const ShadedVertex& corner : corners) add_window_vertex(corner);
        // Two corners can coincide, so no three of them are sure to show the winding.
        f32 winding = 0;
        // The sum over the fan is twice the area of the whole polygon, so a fan triangle of area 0
        // does no harm.
        for (u32 k = 1; k + 1 < corners.size(); ++k) winding += signed_area(first, first + k, first + k + 1);
        if (is_culled(winding)) {
            ++result.culled;
            // The corners just added are the last in the list, so cutting it back to `first`
            // removes exactly them.
            result.vertices.resize(first);
            return;
        }
        for (u32 k = 1; k + 1 < corners.size(); ++k) add_indices(first, first + k, first + k + 1);
    }

    std::span<const ShadedVertex> shaded;
    Viewport viewport;
    // Must stay declared after `viewport`, because its initializer reads that member.
    DrawArea area;
    u32 cull;
    base::FrameVector<u32> window_numbers; ///< of each shaded vertex
};

} // namespace

std::optional<WindowVertex> to_window(const ShadedVertex& vertex, const Viewport& viewport) {
    if (!has_usable_w(vertex)) return std::nullopt;
    return divided_by_w(vertex, viewport);
}

u32 cull_mode(const Registers& registers) {
    return bits(registers[reg::cull_mode], 0, 2);
}

AssembledTriangles assemble_triangles(const Registers& registers, std::span<const ShadedVertex> vertices,
                                      std::optional<std::span<const u32>> positions,
                                      const Viewport& viewport) {
    const Topology topology = primitive_topology(registers);
    const u64 count = triangle_count(topology, positions ? positions->size() : vertices.size());
    const auto vertex_of = [&](u32 element) { return positions ? (*positions)[element] : element; };

    Assembler assembler(registers, vertices, viewport);
    assembler.result.input_triangles = count;
    // Only a first estimate, as a clipped triangle can add more than three indices.
    assembler.result.indices.reserve(3 * count);
    for (u32 k = 0; k < count; ++k) {
        const auto [a, b, c] = triangle_elements(topology, k);
        assembler.add_triangle(vertex_of(a), vertex_of(b), vertex_of(c));
    }
    // The result is a member, not a local variable, so without the move it would be copied.
    return std::move(assembler.result);
}

} // namespace gpu
