// The console's four physical memories as host buffers, and the pool that says which FCRAM pages
// are taken. `Memory` lays the guest's address space over them.
#pragma once

#include <array>
#include <span>
#include <vector>

#include "base/types.h"
#include "base/zeroed_memory.h"

namespace memory {

inline constexpr u32 page_bits = 12;
inline constexpr u32 page_size = 1u << page_bits;
inline constexpr u32 page_offset_mask = page_size - 1;

inline constexpr u32 vram_base = 0x18000000;
inline constexpr u32 vram_size = 0x600000;
inline constexpr u32 dsp_ram_base = 0x1FF00000;
inline constexpr u32 dsp_ram_size = 0x80000;
inline constexpr u32 axi_wram_base = 0x1FF80000;
inline constexpr u32 axi_wram_size = 0x80000;
inline constexpr u32 fcram_base = 0x20000000;
/// FCRAM of the first model; the new model has twice as much.
inline constexpr u32 first_model_fcram_size = 0x8000000;
/// The title's share of FCRAM until a title asks for another.
inline constexpr u32 default_application_size = 64u << 20;

/// Stands for "no physical memory" where a physical address is expected.
inline constexpr u32 no_physical_address = 0xFFFFFFFF;

/// A run of FCRAM pages that allocations of one kind are taken from.
struct FcramArea {
    u32 first_page = 0;
    u32 page_count = 0;

    bool operator==(const FcramArea&) const = default;
};

struct PhysicalMemory {
    /// All zero and all free. `model` is 0 for the first model and 1 for the new one.
    PhysicalMemory(u8 model, u32 application_size);

    /// The host bytes of [address, address + length); null unless they lie wholly in one memory.
    u8* host_pointer(u32 address, u64 length);
    const u8* host_pointer(u32 address, u64 length) const;

    /// The physical address of a host byte, or `no_physical_address`.
    u32 physical_of(const u8* pointer) const;

    base::ZeroedArray<u8> fcram;
    base::ZeroedArray<u8> vram;
    base::ZeroedArray<u8> dsp_ram;
    base::ZeroedArray<u8> axi_wram;

    /// One byte for each FCRAM page: 1 taken, 0 free.
    std::vector<u8> fcram_pages;
    FcramArea application_area;
    FcramArea system_area;
    FcramArea base_area;
};

} // namespace memory
