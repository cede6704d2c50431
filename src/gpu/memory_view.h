// Guest memory as the GPU sees it. A view is made for one command list, copy or screen and handed down to
// everything that works on it, on the emulation thread.
#pragma once

#include <functional>
#include <optional>
#include <span>

#include "memory/gpu_addresses.h"

namespace gpu {

/// Bytes at a virtual address.
struct GuestRange {
    u32 address = 0;
    u64 size = 0;

    bool operator==(const GuestRange&) const = default;
};

struct GpuMemoryView {
    memory::Memory& memory;
    u32 linear_heap_base;

    /// Raised before the rasterizer or the renderer writes into guest memory.
    u64 write_generation = 0;

    /// Set while draws may still have pixels to write to guest memory; see `announce_read`.
    std::function<void(GuestRange)> before_read;

    u32 to_virtual(u32 physical) const { return memory::to_virtual_address(physical, linear_heap_base); }
    u32 to_physical(u32 address) const { return memory::to_physical_address(address, linear_heap_base); }
};

/// Call this before a command list's work reads bytes, or trusts that they are unchanged: earlier draws of
/// the list then write their pixels there first. `read_guest_bytes` calls it itself.
void announce_read(const GpuMemoryView&, GuestRange);

/// The physical address behind a virtual one that lies in VRAM or in the linear heap, mapped or not.
std::optional<u32> backing_address(const GpuMemoryView&, u32 address);

/// The host's bytes of a range that lies wholly in VRAM or wholly in FCRAM, mapped or not. Caches don't
/// notice a write through this view; use `direct_view_for_write` for that.
std::optional<std::span<u8>> direct_view(const GpuMemoryView&, GuestRange);

/// A direct view, after telling the memory that these pages change, so that no cache trusts them any longer.
std::optional<std::span<u8>> direct_view_for_write(const GpuMemoryView&, GuestRange);

/// Copies from VRAM or FCRAM where the range lies in one; otherwise through the title's mappings, where
/// unmapped bytes read as zero.
void read_guest_bytes(const GpuMemoryView&, u32 address, std::span<u8> destination);

} // namespace gpu
