// A surface is the GPU's copy of a piece of guest memory that holds a picture: a color buffer, a depth buffer
// or a display buffer. Its image is `scale` times as large and upside down: guest row y is image row h - 1 -
// y. This is the record, and what can be said of one surface alone; coherence.h has the rules among them.
#pragma once

#include <algorithm>
#include <array>
#include <optional>

#include "display/hardware/batch/images.h"
#include "gpu/formats/color_format.h"
#include "gpu/memory_view.h"
#include "gpu/screen_image.h"

namespace display {

/// From `first` up to `end`. All empty intervals mean the same.
template <class T> struct Interval {
    T first = 0, end = 0;

    bool operator==(const Interval&) const = default;
    bool empty() const { return first >= end; }
    T size() const { return empty() ? 0 : end - first; }
    Interval common(Interval other) const { return {std::max(first, other.first), std::min(end, other.end)}; }
    bool overlaps(Interval other) const { return !common(other).empty(); }
    bool covers(Interval other) const { return other.empty() || (first <= other.first && other.end <= end); }

    /// The smallest interval that covers both.
    Interval hull(Interval other) const {
        if (empty() || other.empty()) return empty() ? other : *this;
        return {std::min(first, other.first), std::max(end, other.end)};
    }
};

/// Guest rows of a surface.
using SurfaceRows = Interval<u32>;
/// Virtual addresses.
using GuestBytes = Interval<u64>;

inline GuestBytes guest_bytes(gpu::GuestRange range) {
    return {range.address, range.address + range.size};
}

inline gpu::GuestRange guest_range(GuestBytes bytes) {
    return {static_cast<u32>(bytes.first), bytes.size()};
}

struct SurfaceFormat {
    /// None for depth buffers. Their pixels have 16 bits of depth in two bytes, or 24 in three, and may have
    /// a stencil in a fourth.
    std::optional<gpu::ColorFormat> color;
    u32 bytes_per_pixel = 0;

    static SurfaceFormat of_color(gpu::ColorFormat format) { return {format, gpu::bytes_per_pixel(format)}; }
    static SurfaceFormat of_depth(u32 bytes) { return {std::nullopt, bytes}; }
    bool operator==(const SurfaceFormat&) const = default;
};

/// Where a picture lies in guest memory, and how. No two surfaces have the same.
struct SurfaceLayout {
    u32 address = 0; ///< virtual
    u32 width = 0, height = 0;
    SurfaceFormat format;
    bool tiled = true; ///< then both sides are multiples of 8

    bool operator==(const SurfaceLayout&) const = default;
    SurfaceLayout with_height(u32 other) const { return {address, width, other, format, tiled}; }
    u64 row_bytes() const { return u64{width} * format.bytes_per_pixel; }
    SurfaceRows all_rows() const { return {0, height}; }
    GuestBytes bytes(SurfaceRows rows) const {
        return {address + rows.first * row_bytes(), address + rows.end * row_bytes()};
    }
    GuestBytes bytes() const { return bytes(all_rows()); }

    /// Widened to strips of 8 rows, as far as the picture reaches.
    SurfaceRows strips(SurfaceRows rows) const;
    /// The strips that hold any of these bytes.
    SurfaceRows strips(GuestBytes range) const;
    /// The row at which a picture starts that lies at `inner` and has the same layout.
    std::optional<u32> row_at(u32 inner) const;
};

/// The rows of a tiled surface that a range covers, if they are whole strips and not all of them.
std::optional<SurfaceRows> range_to_surface_rows(const SurfaceLayout& layout, GuestBytes range);

/// The guest bytes that a surface's picture was equal to when the two last met. A picture of one repeated
/// pixel takes no room.
class Shadow {
public:
    bool known() const { return !pixel.empty() || !bytes.empty(); }
    void forget() { *this = {}; }

    /// Whether it is known to hold `guest` at this offset, which is that of a pixel.
    bool holds(u64 offset, std::span<const u8> guest) const;

    /// Each replaces a part of the picture's `whole` bytes.
    void store(u64 offset, std::span<const u8> guest, u64 whole, u32 pixel_size);
    void fill(u64 offset, u64 size, std::span<const u8> value, u64 whole);

    /// Spells out the bytes of a repeated pixel, so that each can be changed.
    std::span<u8> expanded(u64 whole);

private:
    std::vector<u8> pixel;
    std::vector<u8> bytes;
};

struct Picture {
    ImageRecord image;
    /// New after every write, and never that of another picture.
    u64 version = 0;
};

/// A copy of a picture that is on its way to the processor, or has arrived.
struct Readback {
    BufferRecord buffer;
    u64 version = 0; ///< the picture's; 0 when there is no copy
    u64 submission = 0;
};

/// A picture as the screen shows it: each guest row is a column.
struct UprightImage {
    ImageRecord image;
    u64 version = 0;
    u64 submission = 0;
};

struct ScreenReadback {
    Readback copy;
    /// The part of it that was last asked for.
    gpu::ScreenLocation shown;
    gpu::CpuPicture picture;
};

/// Rows that were found equal to guest memory, and what tells that they still are.
struct Validation {
    SurfaceRows rows;
    u64 watch_generation = 0;
    u64 page_changes = 0;
};

struct Surface {
    SurfaceLayout layout;

    /// Strips that the GPU has written and guest memory has not received.
    SurfaceRows written;
    /// Bytes among them that a fill has overwritten since, in guest memory alone.
    GuestBytes hole;
    Validation validated;
    Shadow shadow;
    u64 last_used = 0;  ///< the number of a batch
    u64 last_found = 0; ///< the number of a look-up among those of all surfaces

    Picture main;
    /// The picture at the console's size, through which it goes to and comes from guest memory. Only at a
    /// scale above 1.
    ImageRecord native;
    Readback native_readback;

    /// The picture between two frames; it counts while `has_inbetween` is set.
    Picture inbetween;
    bool has_inbetween = false;

    UprightImage upright, upright_inbetween;
    std::array<ScreenReadback, 2> screen_readbacks; ///< the newest first

    /// Whether the GPU holds newer bytes than guest memory anywhere in the range.
    bool owns_any(GuestBytes range) const {
        const GuestBytes touched = layout.bytes(written).common(range);
        return !touched.empty() && !hole.covers(touched);
    }

    /// Whether the surface was only just made. An operation that makes a surface ends its batch: surfaces are
    /// freed when they have rested for some batches, and new ones could pile up in a single one.
    bool is_new() const { return main.version == 0; }

    const Picture& picture(bool in_between) const { return in_between && has_inbetween ? inbetween : main; }
};

/// Rows of an image, counted from its top.
struct ImageRows {
    const ImageRecord& image;
    u32 first = 0, end = 0;
};

/// Where guest rows lie in one of a surface's images.
ImageRows image_rows(const Surface& surface, const ImageRecord& image, SurfaceRows rows);

/// Call for every write that is recorded.
void mark_changed(Picture& picture);

/// The picture counts for nothing: the next use loads all of it from guest memory.
void forget_contents(Surface& surface);

} // namespace display
