/*
 * Ties the CPU's memory accesses to the GPU: while the hooks are installed, an access they report
 * is logged and its range written back from the GPU. Reads and writes take the same path and
 * differ only in the logged word.
 */
#include "core/watch_hooks.h"

#include "base/log/log.h"
#include "gpu/memory_view.h"

#include "core/system.h"

namespace core {

namespace {

constexpr base::Log logger{"morvek_core::memory"};

void write_back_first(std::string_view access, void* gpu, gpu::GpuMemoryView view, u32 start, u32 size) {
    logger.debug("the CPU {} 0x{:08X}..0x{:08X}, which the GPU drew, written back first", access, start,
                 start + size);
    // The hooks carry `gpu` without its type, and nothing checks this cast: it must be the pointer
    // that `install_watch_hooks` passed.
    write_back_region(*static_cast<gpu::Gpu*>(gpu), view, start, size);
}

} // namespace

void install_watch_hooks(System& system) {
    // The hooks are given the address of `system.gpu`, so the console must not move in memory
    // while they are installed.
    system.memory.hooks =
        memory::WatchHooks{gpu_read_hook, gpu_write_hook, &system.gpu, system.kernel.linear_base};
}

void remove_watch_hooks(System& system) {
    system.memory.hooks.reset();
}

void gpu_read_hook(void* gpu, u32 linear_heap_base, memory::Memory& memory, u32 start, u32 size) {
    write_back_first("reads", gpu, {memory, linear_heap_base}, start, size);
}

void gpu_write_hook(void* gpu, u32 linear_heap_base, memory::Memory& memory, u32 start, u32 size) {
    write_back_first("writes", gpu, {memory, linear_heap_base}, start, size);
}

} // namespace core
