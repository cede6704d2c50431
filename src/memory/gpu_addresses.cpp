#include "memory/gpu_addresses.h"

#include <algorithm>

namespace memory {

u8* host_slice_for_gpu(Memory& memory, u32 linear_heap_base, u32 address, u64 length) {
    if (address - vram_virtual_base < vram_size) {
        return memory.physical.host_pointer(vram_base + (address - vram_virtual_base), length);
    }
    // The heap of older kernels lies below VRAM. Its full span would also cover the DSP's memory and the
    // shared pages, which are no FCRAM.
    const u32 span = std::min(linear_heap_span, vram_virtual_base - linear_heap_base);
    if (address >= linear_heap_base && address - linear_heap_base < span) {
        return memory.physical.host_pointer(fcram_base + (address - linear_heap_base), length);
    }
    return nullptr;
}

void read_physical_for_gpu(Memory& memory, u32 linear_heap_base, u32 address, u32 length,
                           std::vector<u32>& words) {
    words.resize(length / sizeof(u32));
    const std::span bytes(reinterpret_cast<u8*>(words.data()), words.size() * sizeof(u32));
    const u32 start = to_virtual_address(address, linear_heap_base);
    if (const u8* source = host_slice_for_gpu(memory, linear_heap_base, start, bytes.size())) {
        std::copy_n(source, bytes.size(), bytes.data());
    } else {
        memory.read_bytes(start, bytes);
    }
}

} // namespace memory
