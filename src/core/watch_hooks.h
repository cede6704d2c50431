// While the title's instructions run, memory that the computer's GPU has drawn into is brought up to date
// before an instruction touches it. The console's own accesses, such as those of a service, call no hooks.
#pragma once

#include "base/types.h"

namespace memory {
struct Memory;
}

namespace core {

struct System;

void install_watch_hooks(System& system);
void remove_watch_hooks(System& system);

/// `gpu` is the console's `Gpu`.
void gpu_read_hook(void* gpu, u32 linear_heap_base, memory::Memory& memory, u32 start, u32 size);
void gpu_write_hook(void* gpu, u32 linear_heap_base, memory::Memory& memory, u32 start, u32 size);

} // namespace core
