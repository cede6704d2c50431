// Runs a title's command lists: packed register writes that set state, upload programs and tables, and kick
// draws. On the emulation thread; when a call returns, everything that the list asked for is done.
#pragma once

#include "gpu/gpu.h"

namespace gpu {

/// The list at a physical address, `size` bytes long, and the lists that it jumps to.
void process_command_list(Gpu&, GpuMemoryView&, u32 address, u32 size);

} // namespace gpu
