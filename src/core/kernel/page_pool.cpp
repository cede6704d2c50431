/*
 * Tracks FCRAM with one byte per page and hands out runs of free pages from a region. A request
 * searches the region's area for a run, and claim then marks it used, announces the reuse and
 * zeroes it. Giving pages back only marks them free; their contents stay until they are claimed
 * again. Shared memory blocks for services are built on top, and release_object ties the life of
 * their pages to the object's last reference.
 */
#include "core/kernel/page_pool.h"

#include <algorithm>

#include "memory/memory.h"

namespace core {

namespace {

constexpr u8 page_free = 0;
constexpr u8 page_used = 1;

memory::FcramArea area_of(const memory::PhysicalMemory& physical, FcramRegion region) {
    switch (region) {
    case FcramRegion::application: return physical.application_area;
    case FcramRegion::system: return physical.system_area;
    default: return physical.base_area;
    }
}

/// The lowest page of the run.
std::optional<u32> find_free_run(const std::vector<u8>& pages, memory::FcramArea area, u64 length,
                                 PageSearch search) {
    const bool upwards = search == PageSearch::upwards;
    u32 run = 0;
    // The run is counted in the direction of the search, so its lowest page is found differently.
    // For two pages upwards, with 10 and 11 free, the run ends at page 11 and 11 + 1 - 2 = 10 is
    // returned. Downwards from a used page 14, pages 13 and 12 make the run, and 12 is already the
    // lowest. A used page sets the count back to 0.
    for (u32 step = 0; step < area.page_count; ++step) {
        const u32 page = area.first_page + (upwards ? step : area.page_count - 1 - step);
        run = pages[page] == page_free ? run + 1 : 0;
        if (run == length) return upwards ? page + 1 - run : page;
    }
    return std::nullopt;
}

PageRun claim(memory::Memory& memory, u32 first, u32 count) {
    std::fill_n(memory.physical.fcram_pages.begin() + first, count, page_used);
    const PageRun run{memory::fcram_base + first * memory::page_size, count * memory::page_size};
    // The hook runs before the pages are cleared, while their old contents can still be read.
    if (memory.before_reuse) memory.before_reuse(run.physical_address, run.size);
    memory.invalidate_pages(run.physical_address, run.size);
    std::fill_n(memory.physical.host_pointer(run.physical_address, run.size), run.size, u8{0});
    return run;
}

// Two ranges overlap when each begins before the other ends. The ends are summed in 64 bits, so
// that a range at the top of the address space does not wrap to 0.
bool is_mapped_anywhere(const memory::Memory& memory, const SharedMemory& block) {
    return std::ranges::any_of(memory.regions, [&](const auto& entry) {
        const memory::MemoryRegion& region = entry.second;
        return region.physical_address < u64{block.physical_address} + block.size &&
               block.physical_address < u64{region.physical_address} + region.size;
    });
}

} // namespace

std::optional<u32> take_pages(memory::Memory& memory, FcramRegion region, u64 size, PageSearch search) {
    if (size == 0) return memory::fcram_base;
    const memory::PhysicalMemory& physical = memory.physical;
    // Rounds up without adding to the size first: 0x1000 bytes give 1 page and 0x1001 give 2. A
    // size of 0 would wrap here, which is why it has returned already.
    const u64 count = (size - 1) / memory::page_size + 1;
    const auto first = find_free_run(physical.fcram_pages, area_of(physical, region), count, search);
    if (!first) return std::nullopt;
    return claim(memory, *first, static_cast<u32>(count)).physical_address;
}

std::vector<PageRun> take_page_runs(memory::Memory& memory, FcramRegion region, u32 size) {
    if (const auto whole = take_pages(memory, region, size, PageSearch::downwards)) return {{*whole, size}};
    // Checked before anything is claimed, so a request that cannot be met leaves no pages taken.
    // It also ensures that the loop below finds enough free pages before it leaves the region.
    if (size > region_bytes(memory, region) - used_bytes(memory, region)) return {};

    std::vector<PageRun> runs;
    const std::vector<u8>& pages = memory.physical.fcram_pages;
    const memory::FcramArea area = area_of(memory.physical, region);
    u32 end = area.first_page + area.page_count;
    // Gathers free runs from the top down, each as long as possible but no longer than what is
    // left. With pages 10, 11, 13 and 14 free and three wanted, it takes 13 and 14 first, then 11,
    // and leaves 10 free.
    for (u32 left = size / memory::page_size; left > 0;) {
        while (pages[end - 1] != page_free) --end;
        u32 first = end;
        while (first > area.first_page && end - first < left && pages[first - 1] == page_free) --first;
        runs.push_back(claim(memory, first, end - first));
        left -= end - first;
        end = first;
    }
    return runs;
}

void give_back_pages(memory::Memory& memory, u32 physical_address, u32 size) {
    if (physical_address < memory::fcram_base) return;
    std::vector<u8>& pages = memory.physical.fcram_pages;
    const u64 first = (physical_address - memory::fcram_base) / memory::page_size;
    const u64 end =
        std::min<u64>(first + align_up(size, memory::page_size) / memory::page_size, pages.size());
    for (u64 page = first; page < end; ++page) pages[page] = page_free;
}

u32 region_bytes(const memory::Memory& memory, FcramRegion region) {
    return area_of(memory.physical, region).page_count * memory::page_size;
}

u32 used_bytes(const memory::Memory& memory, FcramRegion region) {
    const memory::FcramArea area = area_of(memory.physical, region);
    const auto first = memory.physical.fcram_pages.begin() + area.first_page;
    return static_cast<u32>(std::count(first, first + area.page_count, page_used)) * memory::page_size;
}

std::optional<ServiceBlock> create_service_block(ObjectTable& objects, memory::Memory& memory,
                                                 std::string name, u32 size) {
    const auto address = take_pages(memory, FcramRegion::base, size, PageSearch::upwards);
    if (!address) return std::nullopt;
    const ObjectId id =
        objects.insert(SharedMemory{.name = std::move(name), .size = size, .physical_address = *address});
    // An inserted object starts with no reference; this one is the service's own. The block's
    // address stays 0, which later tells release_object that its pages came from this pool.
    objects.retain(id);
    return ServiceBlock{id, *address};
}

void release_object(ObjectTable& objects, memory::Memory& memory, ObjectId id) {
    // The block has to be examined before the release, which destroys it. Only the holder of the
    // last reference may give pages back, and a block with an address lies in its creator's
    // memory, so its pages are left alone.
    const auto* block = objects.references(id) == 1 ? objects.get<SharedMemory>(id) : nullptr;
    if (block && block->address == 0 && !is_mapped_anywhere(memory, *block))
        give_back_pages(memory, block->physical_address, block->size);
    objects.release(id);
}

} // namespace core
