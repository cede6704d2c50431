// Which triangles of a draw may touch each strip of 8 buffer rows. Strips are numbered from the buffer's
// first.
#pragma once

#include <span>

#include "gpu/raster/buffer_rows.h"
#include "gpu/triangles/viewport.h"
#include "gpu/vertex/vertex.h"

namespace gpu {

class StripBins {
public:
    /// Only the area's pixels in `rows` count.
    StripBins(const AssembledTriangles& triangles, const DrawArea& area, RowRange rows);

    /// The strips [first, end) hold those pixels.
    size_t first() const { return first_strip; }
    size_t end() const { return first_strip + strips; }

    /// The pixels in the triangles' bounding boxes, added up.
    u64 area() const { return box_areas; }

    /// A bit for every triangle.
    std::span<const u64> triangles_of(size_t strip) const;
    std::span<const u64> all_triangles() const { return triangles_of(end()); }

    PixelRectangle pixels_of(size_t strip) const;
    const PixelRectangle& all_pixels() const { return whole; }

private:
    size_t strip_of(i32 y) const;
    void add(size_t triangle, const PixelRectangle& box);

    PixelRectangle whole;
    i32 height;
    size_t first_strip = 0, strips = 0;
    size_t words = 0;            ///< of one bin
    base::FrameVector<u64> bins; ///< one for each strip, then one for all together
    u64 box_areas = 0;
};

} // namespace gpu
