/*
 * Sorts a draw's triangles by bounding box into one bitmask per strip of buffer rows, plus a last
 * mask that unites them. The constructor clips the area, sizes the masks and fills them through
 * `add`; the queries then read that fixed result.
 */
#include "gpu/raster/strip_bins.h"

#include <algorithm>

#include "gpu/formats/tiling.h"
#include "gpu/raster/triangle_setup.h"

namespace gpu {

[[gnu::flatten]] StripBins::StripBins(const AssembledTriangles& triangles, const DrawArea& area,
                                      RowRange rows)
    : whole(area.rectangle), height(static_cast<i32>(area.height)) {
    // y runs against the buffer's rows: at height 240, rows [0, 8) are y 232 to 239.
    whole.y0 = std::max(whole.y0, static_cast<i32>(area.height - rows.end));
    whole.y1 = std::min(whole.y1, static_cast<i32>(area.height - rows.first));
    if (is_empty(whole)) return;

    const size_t count = triangles.indices.size() / 3;
    first_strip = strip_of(whole.y1 - 1);
    strips = strip_of(whole.y0) + 1 - first_strip;
    words = (count + 63) / 64;
    bins.resize((strips + 1) * words);
    for (size_t triangle = 0; triangle < count; ++triangle)
        add(triangle, bounding_pixels(triangle_vertices(triangles, triangle), whole));
}

std::span<const u64> StripBins::triangles_of(size_t strip) const {
    // A `strip` equal to `end()` selects the united mask.
    return std::span(bins).subspan((strip - first_strip) * words, words);
}

PixelRectangle StripBins::pixels_of(size_t strip) const {
    // At height 20, strip 2 spans y -4 to 3, hence the cut to `whole`.
    const i32 top = height - static_cast<i32>(strip * tile_size);
    return {whole.x0, std::max(whole.y0, top - i32{tile_size}), whole.x1, std::min(whole.y1, top)};
}

size_t StripBins::strip_of(i32 y) const {
    return static_cast<size_t>(height - 1 - y) / tile_size;
}

void StripBins::add(size_t triangle, const PixelRectangle& box) {
    if (is_empty(box)) return;
    box_areas += static_cast<u64>((box.x1 - box.x0) * (box.y1 - box.y0));
    // Triangle 70 is bit 6 of its bin's word 1.
    const auto mark = [&](size_t bin) { bins[bin * words + triangle / 64] |= u64{1} << triangle % 64; };
    for (size_t strip = strip_of(box.y1 - 1); strip <= strip_of(box.y0); ++strip) mark(strip - first_strip);
    mark(strips);
}

} // namespace gpu
