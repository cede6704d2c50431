// Sets a range of guest memory to one repeated value, which is how titles clear their buffers.
#pragma once

#include "gpu/gpu.h"

namespace gpu {

/// Whole values of any width from 1 to 4 bytes fit into it.
using FillBlock = std::array<u8, 3072>;

/// The low `width` bytes of `value`, over and over.
FillBlock expand_fill_pattern(u32 value, u32 width);

/// Fills the physical addresses from `start` up to `end` with a value of 2, 3 or 4 bytes.
void memory_fill(Gpu&, GpuMemoryView&, u32 start, u32 end, u32 value, u32 width);

} // namespace gpu
