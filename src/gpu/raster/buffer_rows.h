// The rows of a colour or depth buffer that one software draw works on: whole strips of 8 rows, each of which
// is one run of bytes. They are guest memory itself where that is possible, else a copy that is written back.
#pragma once

#include <span>

#include "base/frame_vector.h"

namespace gpu {

struct GpuMemoryView;

struct TiledBuffer {
    u32 address = 0; ///< virtual
    u32 bytes_per_pixel = 0;
    u32 width = 0, height = 0;

    bool operator==(const TiledBuffer&) const = default;
};

/// Buffer rows [first, end).
struct RowRange {
    u32 first = 0, end = 0;
};

/// Bytes [offset, offset + length) of a buffer.
struct StripRange {
    u32 offset = 0, length = 0;
};

struct BufferRows {
    u32 address = 0; ///< of the buffer, not of these rows
    u32 bytes_per_pixel = 0;
    u32 offset = 0;         ///< of the first byte held
    std::span<u8> in_place; ///< empty when the rows are a copy
    base::FrameVector<u8> copy;

    std::span<u8> bytes() { return in_place.empty() ? std::span<u8>(copy) : in_place; }
};

StripRange strips_of_rows(const TiledBuffer& buffer, RowRange rows);

/// Always a copy; unmapped memory reads as zeros.
BufferRows read_buffer_rows(GpuMemoryView& view, const TiledBuffer& buffer, RowRange rows);

/// Guest memory itself when the rows lie in one piece of it, else a copy.
BufferRows borrow_buffer_rows(GpuMemoryView& view, const TiledBuffer& buffer, RowRange rows);

/// Writes changed rows back to guest memory, tells its watchers, and raises the view's write generation.
void write_buffer_rows(GpuMemoryView& view, BufferRows& rows);

} // namespace gpu
