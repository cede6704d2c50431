/*
 * Names the console's memories as spans and copies one such span over another, whole or in
 * quarters. `in_quarters` decides by size whether the calling thread does the work or the shared
 * pool does, and the copy function it is given treats a quarter just as it would the whole. The
 * order in `regions_of` is also the order of the memories in a state file, so changing it changes
 * the format.
 */
#include "core/state/regions.h"

#include <algorithm>
#include <atomic>
#include <cstring>

#include "base/work_pool.h"
#include "memory/physical.h"

namespace core {

namespace {

void in_quarters(std::span<u8> destination, std::span<const u8> source, auto copy) {
    constexpr size_t least_worth_sharing = 16 << 20;
    if (destination.size() < least_worth_sharing) return copy(destination, source);
    // Rounded down to whole pages, so that two workers never share a page of the span and none is
    // counted twice. The last part takes what the rounding leaves over.
    const size_t quarter = align_down(destination.size() / 4, memory::page_size);
    // The lambda holds the spans and `copy` by reference, so this relies on all four parts being
    // done when the call returns.
    base::WorkPool::shared().parallel_for(4, [&](size_t part) {
        const size_t length = part < 3 ? quarter : std::dynamic_extent;
        copy(destination.subspan(part * quarter, length), source.subspan(part * quarter, length));
    });
}

} // namespace

std::array<std::span<u8>, state_region_count> regions_of(memory::PhysicalMemory& physical) {
    return {physical.fcram.span(), physical.vram.span(), physical.dsp_ram.span(), physical.axi_wram.span()};
}

bool region_sizes_differ(const RegionViews& saved, memory::PhysicalMemory& physical) {
    // Compares the lengths region by region, in order; the bytes are not looked at.
    return !std::ranges::equal(saved, regions_of(physical), {}, std::ranges::size, std::ranges::size);
}

size_t copy_changed_pages(std::span<u8> destination, std::span<const u8> source) {
    const size_t size = std::min(destination.size(), source.size());
    size_t changed = 0;
    for (size_t at = 0; at < size; at += memory::page_size) {
        // The last piece may be shorter than a page, and still counts as one if it differs.
        const size_t length = std::min<size_t>(memory::page_size, size - at);
        if (std::memcmp(&destination[at], &source[at], length) == 0) continue;
        std::memcpy(&destination[at], &source[at], length);
        ++changed;
    }
    return changed;
}

size_t copy_changed_pages_parallel(std::span<u8> destination, std::span<const u8> source) {
    // Atomic because up to four threads add to it, each once, after its whole quarter.
    std::atomic<size_t> changed = 0;
    in_quarters(destination, source, [&](auto to, auto from) { changed += copy_changed_pages(to, from); });
    return changed;
}

void copy_region_quartered(std::span<u8> destination, std::span<const u8> source) {
    in_quarters(destination, source,
                [](auto to, auto from) { std::copy(from.begin(), from.end(), to.begin()); });
}

} // namespace core
