// A title names its buffers by virtual addresses, the GPU by physical ones. Only VRAM and the linear heap
// differ between the two, each by a fixed distance.
#pragma once

#include "memory/memory.h"

namespace gpu_address {

inline constexpr u32 vram_virtual = vram_virtual_base;
inline constexpr u32 vram_physical = vram_base;
inline constexpr u32 fcram_physical = fcram_base;
using ::vram_size;

/// Titles made for newer kernels have their linear heap here, and may have twice as much of it.
inline constexpr u32 new_linear_heap = 0x30000000;

} // namespace gpu_address

/// Any address outside VRAM and the linear heap stays as it is.
constexpr u32 to_physical_address(u32 address, u32 linear_heap_base) {
    using namespace gpu_address;
    const u32 heap_size = linear_heap_base == new_linear_heap ? 0x10000000 : 0x08000000;
    if (address - vram_virtual < vram_size) return address - vram_virtual + vram_physical;
    if (address - linear_heap_base < heap_size) return address - linear_heap_base + fcram_physical;
    return address;
}

/// Any address below FCRAM and outside VRAM stays as it is.
constexpr u32 to_virtual_address(u32 address, u32 linear_heap_base) {
    using namespace gpu_address;
    if (address >= fcram_physical) return address - fcram_physical + linear_heap_base;
    if (address - vram_physical < vram_size) return address - vram_physical + vram_virtual;
    return address;
}
