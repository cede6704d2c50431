/*
 * Carries out a draw on the CPU: finds the buffer rows its triangles can reach, borrows them,
 * rasterizes and writes the result back. `draw_in_software` does this for one draw, while
 * `DrawQueue` calls the begin and end steps itself and rasterizes many draws in between. The
 * `RasterDraw` carries the rows and the statistics from one step to the next.
 */
#include "gpu/draw/draw_software.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "base/sat.h"

namespace gpu {

namespace {

/// None when the triangles lie above or below the drawing rectangle.
std::optional<RowRange> touched_rows(const AssembledTriangles& triangles, const DrawArea& area) {
    // With no indices the infinities stay as they are, so the range comes out empty and the result
    // is none.
    f32 lowest = std::numeric_limits<f32>::infinity(), highest = -lowest;
    for (const u32 index : triangles.indices) {
        lowest = std::min(lowest, triangles.vertices[index].y);
        highest = std::max(highest, triangles.vertices[index].y);
    }
    const i32 bottom = std::max(area.rectangle.y0, base::sat<i32>(std::floor(lowest)));
    const i32 top = std::min(area.rectangle.y1, base::sat<i32>(std::ceil(highest)));
    if (bottom >= top) return std::nullopt;
    // Rows count the opposite way to window y. With a height of 240 and triangles from y 10.2 to
    // 20.5, bottom is 10 and top is 21, which gives rows 219 up to but not including 230.
    return RowRange{area.height - top, area.height - bottom};
}

bool share_bytes(const BufferRows& a, const BufferRows& b) {
    // Widened before adding, so that the sum cannot wrap in a narrower type.
    const u64 a_start = u64{a.address} + a.offset, b_start = u64{b.address} + b.offset;
    return a_start < b_start + b.in_place.size() && b_start < a_start + a.in_place.size();
}

} // namespace

RasterStats draw_in_software(GpuMemoryView& view, const AssembledTriangles& triangles,
                             const FragmentState& state, RasterOptions options) {
    auto draw = begin_software_draw(view, triangles, state);
    if (!draw) return {};
    raster_in_parallel({&*draw, 1}, options);
    end_software_draw(view, *draw);
    return draw->stats;
}

std::optional<TiledBuffer> color_buffer_of(const FragmentState& state) {
    if (!state.color.is_written()) return std::nullopt;
    return TiledBuffer{state.color.address, bytes_per_pixel(state.color.format), state.area.width,
                       state.area.height};
}

std::optional<TiledBuffer> depth_buffer_of(const FragmentState& state) {
    if (!state.depth) return std::nullopt;
    return TiledBuffer{state.depth->address, state.depth->bytes_per_pixel, state.area.width,
                       state.area.height};
}

std::optional<RasterDraw> begin_software_draw(GpuMemoryView& view, const AssembledTriangles& triangles,
                                              const FragmentState& state) {
    const auto rows = touched_rows(triangles, state.area);
    if (!rows) return std::nullopt;

    RasterDraw draw{triangles, state, StripBins(triangles, state.area, *rows)};
    if (const auto buffer = color_buffer_of(state)) draw.color = borrow_buffer_rows(view, *buffer, *rows);
    if (const auto buffer = depth_buffer_of(state)) {
        draw.depth = borrow_buffer_rows(view, *buffer, *rows);
        // Neither buffer may see the other change under it; the depth rows are written last and win.
        if (draw.color && share_bytes(*draw.color, *draw.depth))
            draw.depth = read_buffer_rows(view, *buffer, *rows);
    }
    return draw;
}

void end_software_draw(GpuMemoryView& view, RasterDraw& draw) {
    // `draw.color` is not checked here, so a draw without a colour buffer must count no written
    // pixels.
    if (draw.stats.pixels_written > 0) write_buffer_rows(view, *draw.color);
    // This does not depend on written pixels, since a fragment that fails a test can still change
    // the stencil.
    if (draw.depth && draw.state.depth->writes_allowed) write_buffer_rows(view, *draw.depth);
}

} // namespace gpu
