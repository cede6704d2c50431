/*
 * Finds the host bytes behind a guest range, and derives from that one lookup the physical address
 * of a byte, the view to write through, and a copy that falls back to the title's mappings where
 * there is no direct view.
 */
#include "gpu/memory_view.h"

#include <algorithm>

namespace gpu {

void announce_read(const GpuMemoryView& view, GuestRange range) {
    if (view.before_read) view.before_read(range);
}

std::optional<u32> backing_address(const GpuMemoryView& view, u32 address) {
    const auto byte = direct_view(view, {address, 1});
    if (!byte) return std::nullopt;
    return view.memory.physical.physical_of(byte->data());
}

std::optional<std::span<u8>> direct_view(const GpuMemoryView& view, GuestRange range) {
    u8* bytes = host_slice_for_gpu(view.memory, view.linear_heap_base, range.address, range.size);
    if (!bytes) return std::nullopt;
    return std::span(bytes, range.size);
}

std::optional<std::span<u8>> direct_view_for_write(const GpuMemoryView& view, GuestRange range) {
    const auto bytes = direct_view(view, range);
    // An empty range touches no page, so nothing is invalidated for it.
    if (bytes && !bytes->empty())
        view.memory.invalidate_pages(view.memory.physical.physical_of(bytes->data()),
                                     static_cast<u32>(range.size));
    return bytes;
}

void read_guest_bytes(const GpuMemoryView& view, u32 address, std::span<u8> destination) {
    // Comes before the lookup and the copy, so that whatever the callback writes into the range is
    // already in the bytes that are copied.
    announce_read(view, {address, destination.size()});
    if (const auto bytes = direct_view(view, {address, destination.size()}))
        std::copy(bytes->begin(), bytes->end(), destination.begin());
    else
        view.memory.read_bytes(address, destination);
}

} // namespace gpu
