#include "core/gpu_view.h"

#include "core/system.h"

namespace core {

gpu::GpuMemoryView gpu_view(System& system) {
    return {system.memory, system.kernel.linear_base};
}

void write_bytes_coherent(System& system, u32 address, std::span<const u8> source) {
    if (source.empty()) return;
    gpu::GpuMemoryView view = gpu_view(system);
    write_back_region(system.gpu, view, address, source.size());
    system.memory.write_bytes(address, source);
}

} // namespace core
