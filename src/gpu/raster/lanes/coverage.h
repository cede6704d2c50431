// Walks the pixels of triangles a group at a time and queues those whose centres are covered. A group is a
// block of 2 by 2, 4 by 2 or 4 by 4 pixels, since those follow each other in a tile.
#pragma once

#include <algorithm>

#include "gpu/formats/tiling.h"
#include "gpu/raster/lanes/fragment_queue.h"

namespace gpu {

namespace {

constexpr i32 group_width = lane_count == 4 ? 2 : 4;
constexpr i32 group_height = lane_count / group_width;

constexpr i32 lane_column(u32 lane) {
    return static_cast<i32>((lane & 1) | (lane >> 1 & 2));
}
constexpr i32 lane_row(u32 lane) {
    return lane_column(lane >> 1);
}

/// An edge's values for the group whose first lane is pixel (x, y); its further rows lie below, at smaller y.
/// They are whole numbers that a double holds exactly, so they are rounded only once, when they become
/// floats.
class NearEdge {
public:
    explicit NearEdge(const Edge& edge)
        : per_column(static_cast<f64>(-edge.dy * subpixels)), per_row(static_cast<f64>(edge.dx * subpixels)),
          at_origin(
              static_cast<f64>(edge.dx * (subpixels / 2 - edge.y) - edge.dy * (subpixels / 2 - edge.x))),
          low_lanes(lane_offsets(0)), high_lanes(lane_offsets(lane_count / 2)) {}

    Floats values(i32 x, i32 y) const {
        const f64 first = at_origin + per_row * y + per_column * x;
        return narrow(low_lanes + first, high_lanes + first);
    }

private:
    HalfOfDoubles lane_offsets(u32 first) const {
        const auto columns = vector_of<HalfOfDoubles>([=](u32 k) -> f64 { return lane_column(first + k); });
        const auto rows = vector_of<HalfOfDoubles>([=](u32 k) -> f64 { return lane_row(first + k); });
        return columns * per_column - rows * per_row;
    }

    f64 per_column, per_row, at_origin;
    HalfOfDoubles low_lanes, high_lanes;
};

/// Does the same for the rare triangle with a vertex a million pixels away, whose values a double may not
/// hold exactly.
class FarEdge {
public:
    explicit FarEdge(const Edge& edge) : edge(edge) {}

    [[gnu::noinline]] Floats values(i32 x, i32 y) const {
        return vector_of<Floats>(
            [&](u32 lane) { return far_edge_value(edge, x + lane_column(lane), y - lane_row(lane)); });
    }

private:
    const Edge& edge;
};

template <class EdgeValues> class TriangleWalker {
public:
    TriangleWalker(const RasterJob& job, const TriangleSetup& triangle, FragmentQueue& queue)
        : job(job), triangle(triangle), queue(queue),
          height(static_cast<i32>(job.state.area.height)), edges{EdgeValues(triangle.edges[0]),
                                                                 EdgeValues(triangle.edges[1]),
                                                                 EdgeValues(triangle.edges[2])} {}

    /// One strip of the buffer after the other, so that a slanted triangle's empty corners can be left out.
    void walk(const PixelRectangle& box) {
        constexpr i32 strip_rows = tile_size, worth_trimming = 32;
        for (i32 row = height - box.y1; row < height - box.y0; row = (row | (strip_rows - 1)) + 1) {
            const i32 strip_end = (row | (strip_rows - 1)) + 1;
            const PixelRectangle part{box.x0, std::max(box.y0, height - strip_end), box.x1, height - row};
            walk_groups(box.x1 - box.x0 > worth_trimming ? trim_columns(triangle, part) : part);
        }
    }

private:
    void walk_groups(const PixelRectangle& box) {
        const u32 tiles_per_row = job.state.area.width / tile_size;
        for (i32 row = (height - box.y1) & -group_height; row < height - box.y0; row += group_height) {
            const i32 y = height - 1 - row;
            const Ints ys = y - vector_of<Ints>([](u32 lane) { return lane_row(lane); });
            const Mask in_rows = (ys >= box.y0) & (ys < box.y1);
            const u32 row_start =
                row / tile_size * tiles_per_row * tile_pixels + index_in_tile(0, row) - job.first_pixel;
            for (i32 x = box.x0 & -group_width; x < box.x1; x += group_width) {
                const Ints xs = x + vector_of<Ints>([](u32 lane) { return lane_column(lane); });
                const u32 pixel = row_start + x / tile_size * tile_pixels + index_in_tile(x, 0);
                // A buffer whose width is not whole tiles has pixels beyond its last byte.
                if (pixel < job.pixel_count)
                    visit_group(x, y, pixel, in_rows & (xs >= box.x0) & (xs < box.x1));
            }
        }
    }

    void visit_group(i32 x, i32 y, u32 pixel, Mask in_box) {
        const std::array<Floats, 3> values{edges[0].values(x, y), edges[1].values(x, y),
                                           edges[2].values(x, y)};
        const auto inside = [&](u32 k) { return values[k] >= (triangle.edges[k].owns_ties ? 0.0f : 1.0f); };
        const Mask covered = in_box & inside(0) & inside(1) & inside(2);
        if (any(covered)) queue.add_group(pixel, values, covered);
    }

    const RasterJob& job;
    const TriangleSetup& triangle;
    FragmentQueue& queue;
    i32 height;
    std::array<EdgeValues, 3> edges;
};

template <class EdgeValues>
[[gnu::flatten, gnu::noinline]] void walk_triangle(const RasterJob& job, const TriangleSetup& triangle,
                                                   const PixelRectangle& box, FragmentQueue& queue) {
    TriangleWalker<EdgeValues>(job, triangle, queue).walk(box);
}

inline RasterStats rasterize_triangles(const RasterJob& job, std::span<const u64> chosen,
                                       const PixelRectangle& limit) {
    FragmentQueue queue(job);
    for (size_t word = 0; word < chosen.size(); ++word) {
        for (u64 bits = chosen[word]; bits != 0; bits &= bits - 1) {
            const TriangleVertices vertices =
                triangle_vertices(job.triangles, 64 * word + std::countr_zero(bits));
            const PixelRectangle box = bounding_pixels(vertices, limit);
            TriangleSetup triangle;
            if (is_empty(box) || !set_up_triangle(vertices, triangle)) continue;
            queue.start_triangle(triangle);
            if (triangle.is_far)
                walk_triangle<FarEdge>(job, triangle, box, queue);
            else
                walk_triangle<NearEdge>(job, triangle, box, queue);
        }
    }
    return queue.finish();
}

} // namespace

} // namespace gpu
