// The running title's memory as the GPU sees it.
#pragma once

#include <span>

#include "gpu/memory_view.h"

namespace core {

struct System;

gpu::GpuMemoryView gpu_view(System&);

/// Writes what the hardware renderer drew in this range back to guest memory. Call this before a service
/// reads or writes a range that the title chose.
void write_back_drawn(System& system, u32 address, u64 size);

/// Writes bulk data from the host. What the renderer drew there is written back first, so that it cannot
/// overwrite the new data later.
void write_bytes_coherent(System& system, u32 address, std::span<const u8> source);

} // namespace core
