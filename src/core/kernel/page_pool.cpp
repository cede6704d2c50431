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
    for (u32 step = 0; step < area.page_count; ++step) {
        const u32 page = area.first_page + (upwards ? step : area.page_count - 1 - step);
        run = pages[page] == page_free ? run + 1 : 0;
        if (run == length) return upwards ? page + 1 - run : page;
    }
    return std::nullopt;
}

} // namespace

std::optional<u32> take_pages(memory::Memory& memory, FcramRegion region, u64 size, PageSearch search) {
    if (size == 0) return memory::fcram_base;
    memory::PhysicalMemory& physical = memory.physical;
    const u64 count = (size - 1) / memory::page_size + 1;
    const auto first = find_free_run(physical.fcram_pages, area_of(physical, region), count, search);
    if (!first) return std::nullopt;

    std::fill_n(physical.fcram_pages.begin() + *first, count, page_used);
    const u32 address = memory::fcram_base + *first * memory::page_size;
    const u32 length = static_cast<u32>(count) * memory::page_size;
    if (memory.before_reuse) memory.before_reuse(address, length);
    memory.invalidate_pages(address, length);
    std::fill_n(physical.host_pointer(address, length), length, u8{0});
    return address;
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
    objects.retain(id);
    return ServiceBlock{id, *address};
}

} // namespace core
