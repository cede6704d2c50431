/*
 * Works out how guest bytes, guest rows and image rows of one surface correspond, and remembers
 * the guest bytes its picture last equaled. Shadow holds either one pixel that stands for the
 * whole picture or the full bytes; while `pixel` is set, `bytes` does not count. Versions come
 * from one counter, so a copy stamped with a picture's version is known to be current while the
 * two agree.
 */
#include "display/hardware/surfaces/surface.h"

#include <cstring>

#include "gpu/formats/tiling.h"

namespace display {

namespace {

/// Whether the bytes repeat their first `period`.
bool repeats(std::span<const u8> bytes, size_t period) {
    // Comparing the bytes with themselves shifted by one period checks all repetitions at once.
    return bytes.size() <= period || std::memcmp(bytes.data(), &bytes[period], bytes.size() - period) == 0;
}

void repeat(std::span<const u8> value, std::span<u8> into) {
    std::ranges::copy(value, into.begin());
    // The filled part doubles: 3 bytes into 10 grow to 6, then the last 4 are copied.
    for (size_t filled = value.size(); filled < into.size(); filled *= 2)
        std::memcpy(&into[filled], into.data(), std::min(filled, into.size() - filled));
}

} // namespace

SurfaceRows SurfaceLayout::strips(SurfaceRows rows) const {
    if (rows.empty()) return {};
    return {static_cast<u32>(align_down(rows.first, gpu::tile_size)),
            static_cast<u32>(std::min<u64>(align_up(rows.end, gpu::tile_size), height))};
}

SurfaceRows SurfaceLayout::strips(GuestBytes range) const {
    const GuestBytes inside = bytes().common(range);
    if (inside.empty()) return {};
    // The last byte decides the end, so a range that stops exactly where a row starts does not
    // take in that row.
    return strips(SurfaceRows{static_cast<u32>((inside.first - address) / row_bytes()),
                              static_cast<u32>((inside.end - 1 - address) / row_bytes()) + 1});
}

std::optional<u32> SurfaceLayout::row_at(u32 inner) const {
    // An `inner` below `address` wraps to a huge offset and fails the size test.
    const u64 offset = u64{inner} - address;
    if (offset >= bytes().size() || offset % (row_bytes() * (tiled ? gpu::tile_size : 1)) != 0)
        return std::nullopt;
    return static_cast<u32>(offset / row_bytes());
}

std::optional<SurfaceRows> range_to_surface_rows(const SurfaceLayout& layout, GuestBytes range) {
    const SurfaceRows rows = layout.strips(range);
    if (!layout.tiled || rows.empty() || !range.covers(layout.bytes(rows)) || rows == layout.all_rows())
        return std::nullopt;
    return rows;
}

bool Shadow::holds(u64 offset, std::span<const u8> guest) const {
    if (!pixel.empty())
        return std::ranges::equal(pixel, guest.first(pixel.size())) && repeats(guest, pixel.size());
    return offset + guest.size() <= bytes.size() &&
           std::memcmp(&bytes[offset], guest.data(), guest.size()) == 0;
}

void Shadow::store(u64 offset, std::span<const u8> guest, u64 whole, u32 pixel_size) {
    if (repeats(guest, pixel_size))
        fill(offset, guest.size(), guest.first(pixel_size), whole);
    else
        std::ranges::copy(guest, expanded(whole).subspan(offset).begin());
}

void Shadow::fill(u64 offset, u64 size, std::span<const u8> value, u64 whole) {
    // A fill of everything collapses to a single pixel; a partial fill with that same pixel
    // changes nothing and keeps it collapsed.
    if (size == whole)
        pixel.assign(value.begin(), value.end());
    else if (!std::ranges::equal(pixel, value))
        repeat(value, expanded(whole).subspan(offset, size));
}

std::span<u8> Shadow::expanded(u64 whole) {
    bytes.resize(whole);
    if (!pixel.empty()) repeat(pixel, bytes);
    pixel.clear();
    return bytes;
}

ImageRows image_rows(const Surface& surface, const ImageRecord& image, SurfaceRows rows) {
    const u32 height = surface.layout.height, scale = image.shape.height / height;
    // Images are upside down: for height 272 and scale 2, guest rows 0 to 8 become image rows 528
    // to 544.
    return {image, (height - rows.end) * scale, (height - rows.first) * scale};
}

void mark_changed(Picture& picture) {
    // Counting starts at 1, since 0 stands for a surface just made or a missing copy.
    static u64 last_version = 0;
    picture.version = ++last_version;
}

void forget_contents(Surface& surface) {
    surface.written = {};
    surface.hole = {};
    surface.validated = {};
    surface.shadow.forget();
    surface.has_inbetween = false;
    mark_changed(surface.main);
}

} // namespace display
