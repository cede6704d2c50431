// The GPU's memory-mapped IO registers. Only those of the two LCDs have an effect: they say where each
// screen's framebuffers lie, and are mirrored into `Gpu::screens` for whoever shows them.
#pragma once

#include <optional>

#include "gpu/screen_image.h"

namespace gpu {

struct Gpu;

/// Offsets count from physical 0x10000000; the GPU's block starts here.
inline constexpr u32 first_io_offset = 0x400000;
inline constexpr u32 io_register_count = 4096;

/// Addresses are physical; 0 means that there is no framebuffer.
struct ScreenFramebuffer {
    u32 buffer0_left = 0;
    u32 buffer0_right = 0;
    u32 buffer1_left = 0;
    u32 buffer1_right = 0;
    u32 stride = 0; ///< in bytes
    u32 format = 0; ///< bits 0-2 the `ColorFormat`, bits 5-6 the top screen's mode
    u32 select = 0; ///< the buffer that is shown

    u32 shown_left() const { return select == 0 ? buffer0_left : buffer1_left; }
    u32 shown_right() const { return select == 0 ? buffer0_right : buffer1_right; }
};

/// Outside the GPU's block a read gives 0 and a write is dropped.
u32 read_io_register(const Gpu&, u32 offset);
void write_io_register(Gpu&, u32 offset, u32 value);

/// Shows buffer `active` of screen 0 (top) or 1 (bottom), at these physical addresses. The other buffer keeps
/// its own.
void set_framebuffer(Gpu&, u32 screen, u32 active, u32 left, u32 right, u32 stride, u32 format);

/// The hardware renderer's image of a screen, or of the picture between two of the title's frames. Nothing
/// without a renderer, and when it fails, which is logged.
std::optional<RendererImage> hardware_screen(Gpu&, const ScreenLocation&);
std::optional<RendererImage> hardware_inbetween_screen(Gpu&, const ScreenLocation&);

} // namespace gpu
