// The page tables and the region map.
#include <algorithm>

#include "memory/internal.h"

namespace memory {

namespace {

/// Where the free gap above the last region ends.
constexpr u32 address_space_end = 0xFFFFF000;

/// Sets all four entries, so that nothing of an earlier mapping outlives a new one.
void set_page(Memory& memory, u32 page, u8* host_page, u32 permissions) {
    // `mapped` holds readable pages alone: a page that can be written but not read has null here
    // and its host page in `write_backing`.
    memory.mapped[page] = (permissions & permission::read) ? host_page : nullptr;
    memory.write_backing[page] = (permissions & permission::write) ? host_page : nullptr;
    // The fast entries are worked out from the two entries above, so these calls must come after
    // them. While something watches the page, its fast entry stays null even though it is mapped.
    refresh_fast_read(memory, page);
    refresh_fast_write(memory, page);
}

/// The part of a region that lies in [start, end).
MemoryRegion slice_of(MemoryRegion region, u64 start, u64 end) {
    // The shift needs the old base, so it has to come before the base is replaced. Cutting
    // [0x2000, 0x3000) out of a region at 0x1000 backed by 0x20000000 gives 0x20001000.
    region.physical_address += static_cast<u32>(start - region.base);
    region.base = static_cast<u32>(start);
    region.size = static_cast<u32>(end - start);
    return region;
}

// Removes [start, end) from the map and puts back what stuck out on either side. Cutting [0x2000,
// 0x3000) from [0x1000, 0x5000) leaves [0x1000, 0x2000) and [0x3000, 0x5000), the latter with its
// physical address moved on by 0x2000.
void cut_out_of_regions(std::map<u32, MemoryRegion>& regions, u64 start, u64 end) {
    auto next = regions.upper_bound(static_cast<u32>(start));
    // `upper_bound` skips a region that begins at or before `start`, yet that one may still reach
    // into the range.
    if (next != regions.begin() && std::prev(next)->second.end() > start) --next;
    while (next != regions.end() && next->first < end) {
        // A copy, since erasing destroys the entry that both remaining pieces are made from.
        const MemoryRegion region = next->second;
        next = regions.erase(next);
        if (region.base < start) regions[region.base] = slice_of(region, region.base, start);
        if (region.end() > end) regions[static_cast<u32>(end)] = slice_of(region, end, region.end());
    }
}

} // namespace

Memory::Memory(u8 model, u32 application_size)
    : physical(model, application_size), mapped(virtual_page_count), write_backing(virtual_page_count),
      fast_read(virtual_page_count), fast_write(virtual_page_count) {}

void Memory::map_physical(u32 address, u32 physical_address, u32 length, u32 permissions, MemoryState state) {
    // An empty region entered below would replace one that begins at the same base.
    if (length == 0) return;
    const u64 size = align_up(length, page_size);
    for (u64 offset = 0; offset < size; offset += page_size) {
        const u32 target = static_cast<u32>(physical_address + offset);
        // Looked up page by page, since the host buffers of different memories do not adjoin. A
        // missing page does not end the loop, and the region recorded below spans it all the same.
        u8* host_page = physical.host_pointer(target, page_size);
        if (host_page == nullptr) {
            memory_log.error("map: no physical memory at 0x{:08X}", target);
        }
        set_page(*this, static_cast<u32>(address + offset) >> page_bits, host_page, permissions);
    }
    const u32 base = address & ~page_offset_mask;
    // Page numbers wrap round, but a region ends with the address space, since a saved state could hold no
    // longer one.
    const u64 end = std::min(base + size, u64{1} << 32);
    // Older regions have to give way before the new one is entered, or two would claim the same
    // addresses.
    cut_out_of_regions(regions, base, end);
    regions[base] = {base, static_cast<u32>(end - base), physical_address, permissions, state};
}

void Memory::unmap(u32 address, u32 length) {
    for (u32 i = 0; i < length / page_size; ++i) {
        // Watch ranges over the page are left alone, and keep it off the fast tables when it is
        // mapped again.
        set_page(*this, (address + i * page_size) >> page_bits, nullptr, 0);
    }
    // With an empty range, the cut would split a region around `address` in two.
    if (length != 0) {
        cut_out_of_regions(regions, address, u64{address} + length);
    }
}

bool Memory::mirror(u32 destination, u32 source, u32 length) {
    const u64 size = align_up(length, page_size);
    for (u64 done = 0; done < size;) {
        const u32 from = static_cast<u32>(source + done);
        const MemoryRegion* region = find_region(*this, from);
        if (region == nullptr) {
            memory_log.warn("mirror: source 0x{:08X} is not mapped", from);
            return false;
        }
        // Goes region by region, as neighbours may have unrelated physical addresses. The slice is
        // a copy, because `map_physical` may change or erase the region pointed to.
        const MemoryRegion piece = slice_of(*region, from, std::min(region->end(), from + size - done));
        map_physical(static_cast<u32>(destination + done), piece.physical_address, piece.size,
                     piece.permissions | permission::read_write, MemoryState::Mirror);
        done += piece.size;
    }
    return true;
}

const MemoryRegion* find_region(const Memory& memory, u32 address) {
    const auto above = memory.regions.upper_bound(address);
    if (above == memory.regions.begin()) return nullptr;
    // Regions are disjoint, so the last one that begins at or below the address is the sole
    // candidate.
    const MemoryRegion& region = std::prev(above)->second;
    return address < region.end() ? &region : nullptr;
}

MemoryInfo Memory::query(u32 address) const {
    if (const MemoryRegion* region = find_region(*this, address)) {
        return {region->base, region->size, region->permissions, region->state};
    }
    const auto above = regions.upper_bound(address);
    // The region below did not hold the address, so it ends at or before it and the end fits in 32
    // bits. Between [0x1000, 0x2000) and [0x5000, 0x6000), asking for 0x3000 gives base 0x2000 and
    // size 0x3000.
    const u32 start = above == regions.begin() ? 0 : static_cast<u32>(std::prev(above)->second.end());
    const u32 end = above == regions.end() ? address_space_end : above->first;
    return {start, end - start, 0, MemoryState::Free};
}

std::vector<PageMapping> Memory::mapped_pages(u32 first_page, u32 end_page) const {
    std::vector<PageMapping> pages;
    for (u32 page = first_page; page < std::min(end_page, virtual_page_count); ++page) {
        if (mapped[page] != nullptr || write_backing[page] != nullptr) {
            pages.push_back(
                {page, physical.physical_of(mapped[page]), physical.physical_of(write_backing[page])});
        }
    }
    return pages;
}

bool Memory::is_range_mapped(u32 address, u64 length) const {
    if (length == 0) {
        return true;
    }
    // Kept in 64 bits so that a range may run past the top and go on at page 0: 0xFFFFF800 with
    // length 0x1000 checks pages 0xFFFFF and 0. The cap keeps a huge length from going round more
    // than once.
    const u64 last = address + std::min(length, u64{1} << 32) - 1;
    for (u64 page = address >> page_bits; page <= last >> page_bits; ++page) {
        if (mapped[page % virtual_page_count] == nullptr) {
            return false;
        }
    }
    return true;
}

} // namespace memory
