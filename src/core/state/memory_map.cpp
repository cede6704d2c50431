/*
 * Turns the guest's page tables and FCRAM bookkeeping into a value without host pointers, checks
 * such a value, and puts it back. Each page is kept as a pair of physical addresses, one for reads
 * and one for writes, from which restoring looks the pointers up again. The check has to come
 * before the restore, which indexes its tables with the saved page numbers and cannot report an
 * error.
 */
#include "core/state/memory_map.h"

#include <algorithm>

namespace core {

namespace {

// The page number is tested because `set_page` uses it as an index without looking. A target of
// `no_physical_address` passes, so a page may be mapped for reading alone.
base::Result<void> check_page(const memory::PhysicalMemory& physical, const memory::PageMapping& mapping) {
    if (mapping.page >= memory::virtual_page_count)
        return base::fail("a page of the state is past the memory map");
    for (const u32 target : {mapping.read_target, mapping.write_target}) {
        if (target != memory::no_physical_address && !physical.host_pointer(target, memory::page_size))
            return base::fail("the state maps a page to 0x{:08X}, where there is no memory", target);
    }
    return {};
}

/// Regions need not be whole pages: a title can cut one anywhere.
bool ranges_fit(const SavedMemoryMap& map) {
    // The sum is taken in 64 bits, so a large first page cannot wrap round to a small one. Of
    // 0x1000 pages, an area of 0x100 may start at 0xF00 but not at 0xF01.
    const auto in_fcram = [&](memory::FcramArea area) {
        return u64{area.first_page} + area.page_count <= map.fcram_pages.size();
    };
    const auto in_address_space = [](const memory::MemoryRegion& region) {
        // A region may end exactly at 4 GiB, the first address that 32 bits cannot hold.
        return region.end() <= u64{1} << 32;
    };
    return in_fcram(map.application_area) && in_fcram(map.system_area) && in_fcram(map.base_area) &&
           std::ranges::all_of(map.regions, in_address_space);
}

void set_page(memory::Memory& memory, const memory::PageMapping& mapping) {
    const u32 page = mapping.page;
    memory.fast_read[page] = memory.mapped[page] =
        memory.physical.host_pointer(mapping.read_target, memory::page_size);
    memory.fast_write[page] = memory.write_backing[page] =
        memory.physical.host_pointer(mapping.write_target, memory::page_size);
}

} // namespace

SavedMemoryMap capture_memory_map(const memory::Memory& memory) {
    const memory::PhysicalMemory& physical = memory.physical;
    SavedMemoryMap map{.pages = memory.mapped_pages(),
                       .fcram_pages = physical.fcram_pages,
                       .application_area = physical.application_area,
                       .system_area = physical.system_area,
                       .base_area = physical.base_area};
    for (const auto& [base, region] : memory.regions) map.regions.push_back(region);
    return map;
}

base::Result<void> check_memory_map(const memory::Memory& memory, const SavedMemoryMap& map) {
    // This comes first because `ranges_fit` measures the areas against the list in the state,
    // which is only meaningful once that list is as long as the console's.
    if (map.fcram_pages.size() != memory.physical.fcram_pages.size()) return other_memory_size();
    for (const memory::PageMapping& mapping : map.pages) TRY(check_page(memory.physical, mapping));
    if (!ranges_fit(map)) return base::fail("a page of the state is past the memory map");
    return {};
}

void restore_memory_map(memory::Memory& memory, SavedMemoryMap map) {
    memory::PhysicalMemory& physical = memory.physical;
    physical.fcram_pages = std::move(map.fcram_pages);
    physical.application_area = map.application_area;
    physical.system_area = map.system_area;
    physical.base_area = map.base_area;

    // Page by page, since most of the four tables has never been written and takes no memory.
    for (const memory::PageMapping& mapping : memory.mapped_pages()) set_page(memory, {.page = mapping.page});
    // The old pages were reset first, so one that the state does not map keeps no pointer from
    // before.
    for (const memory::PageMapping& mapping : map.pages) set_page(memory, mapping);
    memory.regions.clear();
    for (const memory::MemoryRegion& region : map.regions) memory.regions[region.base] = region;

    memory.read_watches.clear();
    memory.write_watches.clear();
    // Each page that was watched counts as one change: with three of them, the counter rises by 3
    // and the set is left empty.
    memory.watched_page_changes += std::exchange(memory.watched_pages, {}).size();
    memory.hooks.reset();
    memory.unmapped_accesses = {};
}

base::Error other_memory_size() {
    return base::fail("the console's memory is not the size the state has");
}

} // namespace core
