// A title names its buffers by virtual addresses, the GPU by physical ones. Only VRAM and the linear heap
// differ between the two, each by a fixed distance, and the GPU sees both whatever the page tables say.
#pragma once

#include <vector>

#include "memory/memory.h"

namespace memory {

/// Any address outside VRAM and the linear heap stays as it is.
constexpr u32 to_physical_address(u32 address, u32 linear_heap_base) {
    // The heap of newer kernels lies above the VRAM window, and is twice as large.
    const u32 heap_size = linear_heap_base > vram_virtual_base ? linear_heap_span : first_model_fcram_size;
    if (address - vram_virtual_base < vram_size) return address - vram_virtual_base + vram_base;
    if (address - linear_heap_base < heap_size) return address - linear_heap_base + fcram_base;
    return address;
}

/// Where the title sees a physical address. Any address below FCRAM and outside VRAM stays as it is.
constexpr u32 to_virtual_address(u32 address, u32 linear_heap_base) {
    if (address >= fcram_base) return address - fcram_base + linear_heap_base;
    if (address - vram_base < vram_size) return address - vram_base + vram_virtual_base;
    return address;
}

/// The host bytes behind an address of the VRAM window or the linear heap, or null unless all `length` of
/// them lie in one physical memory.
u8* host_slice_for_gpu(Memory& memory, u32 linear_heap_base, u32 address, u64 length);
/// Replaces `words` by the `length / 4` words at a physical address; any other address is taken as virtual.
void read_physical_for_gpu(Memory& memory, u32 linear_heap_base, u32 address, u32 length,
                           std::vector<u32>& words);

} // namespace memory
