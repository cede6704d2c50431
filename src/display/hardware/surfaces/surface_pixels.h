// Turns a surface's guest bytes into the pixels of its image, and back. Pure functions.
#pragma once

#include "display/hardware/surfaces/surface.h"

namespace display {

/// How some rows of a surface lie in a buffer that the GPU copies from or to: the last guest row first, a
/// word for each pixel, and for a depth surface a stencil byte for each after all the words.
struct PixelPlanes {
    SurfaceLayout layout;
    SurfaceRows rows;
    /// Above 1 only for depth that the GPU cannot scale: each guest pixel is a square of this side.
    u32 scale = 1;
    bool float_depth = false;

    u32 width() const { return layout.width * scale; }
    u32 height() const { return rows.size() * scale; }
    u64 stencil_offset() const { return u64{4} * width() * height(); }
    u64 size() const { return stencil_offset() + (layout.format.color ? 0 : stencil_offset() / 4); }
};

struct ImagePixels {
    PixelPlanes planes;
    std::span<const u8> bytes;
};

/// `guest` holds the planes' rows, which are whole strips. `image` is never read.
void decode_rows(const PixelPlanes& planes, std::span<const u8> guest, std::span<u8> image);

/// Each guest pixel comes from the middle of its square.
void encode_rows(const ImagePixels& image, std::span<u8> guest);

/// What clears an image to this guest pixel.
VkClearValue clear_value(const SurfaceFormat& format, std::span<const u8> pixel);

} // namespace display
