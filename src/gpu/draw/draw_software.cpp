#include "gpu/draw/draw_software.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "base/sat.h"

namespace {

/// None when the triangles lie above or below the drawing rectangle.
std::optional<RowRange> touched_rows(const AssembledTriangles& triangles, const DrawArea& area) {
    f32 lowest = std::numeric_limits<f32>::infinity(), highest = -lowest;
    for (const u32 index : triangles.indices) {
        lowest = std::min(lowest, triangles.vertices[index].y);
        highest = std::max(highest, triangles.vertices[index].y);
    }
    const i32 bottom = std::max(area.rectangle.y0, base::sat<i32>(std::floor(lowest)));
    const i32 top = std::min(area.rectangle.y1, base::sat<i32>(std::ceil(highest)));
    if (bottom >= top) return std::nullopt;
    return RowRange{area.height - top, area.height - bottom};
}

bool share_bytes(const BufferRows& a, const BufferRows& b) {
    const u64 a_start = u64{a.address} + a.offset, b_start = u64{b.address} + b.offset;
    return a_start < b_start + b.in_place.size() && b_start < a_start + a.in_place.size();
}

} // namespace

RasterStats draw_in_software(GpuMemoryView& view, const AssembledTriangles& triangles,
                             const FragmentState& state, RasterOptions options) {
    RasterStats stats;
    const auto rows = touched_rows(triangles, state.area);
    if (!rows) return stats;

    const auto tiled = [&](u32 address, u32 pixel_size) {
        return TiledBuffer{address, pixel_size, state.area.width, state.area.height};
    };
    std::optional<BufferRows> colour, depth;
    if (state.colour.is_written())
        colour = borrow_buffer_rows(view, tiled(state.colour.address, bytes_per_pixel(state.colour.format)),
                                    *rows);
    if (state.depth) {
        const TiledBuffer buffer = tiled(state.depth->address, state.depth->bytes_per_pixel);
        depth = borrow_buffer_rows(view, buffer, *rows);
        // Neither buffer may see the other change under it; the depth rows are written last and win.
        if (colour && share_bytes(*colour, *depth)) depth = read_buffer_rows(view, buffer, *rows);
    }
    raster_in_parallel(colour ? &*colour : nullptr, depth ? &*depth : nullptr, triangles, *rows, state, stats,
                       options);

    if (stats.pixels_written > 0) write_buffer_rows(view, *colour);
    if (depth && state.depth->writes_allowed) write_buffer_rows(view, *depth);
    return stats;
}
