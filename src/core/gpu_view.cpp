#include "core/gpu_view.h"

#include "core/system.h"

namespace core {

gpu::GpuMemoryView gpu_view(System& system) {
    return {system.memory, system.kernel.linear_base};
}

void write_back_drawn(System& system, u32 address, u64 size) {
    if (size == 0) return;
    gpu::GpuMemoryView view = gpu_view(system);
    write_back_region(system.gpu, view, address, size);
}

void write_bytes_coherent(System& system, u32 address, std::span<const u8> source) {
    write_back_drawn(system, address, source.size());
    system.memory.write_bytes(address, source);
}

} // namespace core
