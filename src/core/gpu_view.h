// The running title's memory as the GPU sees it.
#pragma once

#include <span>

#include "gpu/memory_view.h"

namespace core {

struct System;

gpu::GpuMemoryView gpu_view(System&);

/// Call before a service reads or writes a range that the title chose: what the renderer drew there arrives.
void write_back_drawn(System& system, u32 address, u64 size);

/// For bulk data from the host: what the renderer drew there arrives first, so that it cannot come on top
/// later.
void write_bytes_coherent(System& system, u32 address, std::span<const u8> source);

} // namespace core
