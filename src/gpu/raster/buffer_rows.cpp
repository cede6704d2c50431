/*
 * Finds the whole strips of tiles that hold a range of rows, and lends or copies their bytes.
 * Borrowing falls back to a copy when there is no direct view. Writing back serves both cases:
 * rows held in place leave `copy` empty, so no bytes are moved for them.
 */
#include "gpu/raster/buffer_rows.h"

#include <algorithm>

#include "gpu/formats/tiling.h"
#include "gpu/memory_view.h"
#include "memory/memory.h"

namespace gpu {

StripRange strips_of_rows(const TiledBuffer& buffer, RowRange rows) {
    const u32 tile_bytes = tile_pixels * buffer.bytes_per_pixel;
    const u32 strip_bytes = buffer.width / tile_size * tile_bytes;
    // Rounds up to whole strips: with tiles of 8 rows, the range [3, 9) ends after the second
    // strip.
    const auto end_of_row = [&](u32 row) { return (row + tile_size - 1) / tile_size * strip_bytes; };
    // If the width is no multiple of 8, the pixels of the last column of tiles lie in the first tile of the
    // next strip.
    const u32 overhang = buffer.width % tile_size == 0 ? 0 : tile_bytes;
    const u32 first = rows.first / tile_size * strip_bytes;
    const u32 end = std::min(end_of_row(rows.end) + overhang, end_of_row(buffer.height));
    // If the rows start past the buffer's last strip, the length is 0 instead of wrapping around.
    return {first, std::max(end, first) - first};
}

BufferRows read_buffer_rows(GpuMemoryView& view, const TiledBuffer& buffer, RowRange rows) {
    const StripRange strips = strips_of_rows(buffer, rows);
    BufferRows result{
        buffer.address, buffer.bytes_per_pixel, strips.offset, {}, base::FrameVector<u8>(strips.length)};
    read_guest_bytes(view, buffer.address + strips.offset, result.copy);
    return result;
}

BufferRows borrow_buffer_rows(GpuMemoryView& view, const TiledBuffer& buffer, RowRange rows) {
    const StripRange strips = strips_of_rows(buffer, rows);
    if (const auto bytes = direct_view(view, {buffer.address + strips.offset, strips.length}))
        return {buffer.address, buffer.bytes_per_pixel, strips.offset, *bytes, {}};
    return read_buffer_rows(view, buffer, rows);
}

void write_buffer_rows(GpuMemoryView& view, BufferRows& rows) {
    // Raised for rows held in place too, as their bytes were changed directly in guest memory.
    ++view.write_generation;
    const u32 address = rows.address + rows.offset;
    if (const auto target = direct_view_for_write(view, {address, rows.bytes().size()}))
        std::copy(rows.copy.begin(), rows.copy.end(), target->begin());
    else
        view.memory.write_bytes(address, rows.copy);
}

} // namespace gpu
