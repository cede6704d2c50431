// Turns one buffer of pixels into another: tiled or linear, in another format, flipped, halved. It is how a
// drawn frame becomes a framebuffer. A renderer is asked first; otherwise it is done in guest memory.
#pragma once

#include "gpu/gpu.h"

namespace gpu {

struct TransferBuffer {
    u32 address = 0; ///< virtual
    u32 width = 0;
    u32 height = 0;
    ColorFormat format = ColorFormat::Rgba8;
    bool tiled = false;
};

struct DisplayTransfer {
    TransferBuffer input;
    TransferBuffer output; ///< its size is that after the downscale

    /// Output pixels that are written, from the first row on, or from the last one back when flipped.
    u32 count_w = 0;
    u32 count_h = 0;

    /// Input pixels that are averaged into one: 1 or 2 along each axis.
    u32 x_scale = 1;
    u32 y_scale = 1;
    bool flip = false;
};

/// Between physical addresses. A size word has the width in its low half, and both count input pixels.
void display_transfer(Gpu&, GpuMemoryView&, u32 input, u32 output, u32 input_size, u32 output_size,
                      u32 flags);

} // namespace gpu
