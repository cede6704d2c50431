// A memory fill writes guest memory itself. These do the same to the surfaces there, which therefore need no
// write-back before it and no upload after it.
#pragma once

#include "display/hardware/parts.h"

namespace display {

/// Called before guest memory changes. Where the GPU cannot repeat the fill in a surface's written rows, the
/// filled bytes become that surface's hole.
base::Result<void> settle_cut_surfaces(RendererParts& parts, gpu::GpuMemoryView& view, GuestBytes range,
                                       u32 value_width);

/// Clears the surfaces that the range covers whole or in whole strips. `filled` is what the range holds now.
base::Result<void> gpu_memory_fill(RendererParts& parts, GuestBytes range, std::span<const u8> filled);

} // namespace display
