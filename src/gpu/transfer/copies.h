// The two copies that move bytes as they are. Both go through the title's mappings, and both first fetch what
// a renderer has drawn into either range, unless it carries out the copy itself.
#pragma once

#include "gpu/gpu.h"

namespace gpu {

/// No memory is larger. If a title asks for more, the rest is not copied.
inline constexpr u32 max_copy_size = 256 << 20;

/// `lines` pieces of `line` bytes, each a step after the last. For a single one the steps mean nothing.
struct TextureCopy {
    u32 source = 0, destination = 0; ///< virtual
    u32 line = 0, lines = 0;
    u32 source_step = 0, destination_step = 0;
};

/// Between virtual addresses. The ranges may overlap.
void dma_copy(Gpu&, GpuMemoryView&, u32 source, u32 destination, u32 size);

/// Between physical addresses. A line word has a line's width in its low half and the gap after it in its
/// high half, both in units of 16 bytes; with a width of 0 on either side the bytes are copied in one piece.
void texture_copy(Gpu&, GpuMemoryView&, u32 input, u32 output, u32 size, u32 input_line, u32 output_line);

} // namespace gpu
