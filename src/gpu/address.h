// A title names its buffers by virtual addresses, the GPU by physical ones. Only VRAM and the linear heap
// differ between the two, each by a fixed distance.
#pragma once

#include "memory/memory.h"

/// Any address outside VRAM and the linear heap stays as it is.
constexpr u32 to_physical_address(u32 address, u32 linear_heap_base) {
    // The heap of newer kernels lies above the VRAM window, and is twice as large.
    const u32 heap_size = linear_heap_base > vram_virtual_base ? linear_heap_span : first_model_fcram_size;
    if (address - vram_virtual_base < vram_size) return address - vram_virtual_base + vram_base;
    if (address - linear_heap_base < heap_size) return address - linear_heap_base + fcram_base;
    return address;
}
