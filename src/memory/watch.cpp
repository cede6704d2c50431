// Watch ranges and GPU-watched pages. Both work by taking pages out of the fast tables, so that memory
// which nobody watches costs nothing.
#include <algorithm>

#include "memory/internal.h"

namespace memory {

namespace {

// Range ends are exclusive and held in 32 bits, so they stop here instead of wrapping to 0.
constexpr u64 last_address = 0xFFFFFFFF;

struct Range {
    u32 start;
    u32 end;
};

/// Page numbers from `first` to `last`, both included.
struct PageSpan {
    u32 first;
    u32 last;
};

Range saturated_range(u32 start, u32 length) {
    return {start, static_cast<u32>(std::min(u64{start} + length, last_address))};
}

/// An empty range counts as its first byte.
PageSpan pages_of(u32 address, u32 length) {
    // The last byte decides the last page: two bytes at 0x1FFF touch pages 1 and 2.
    const u64 last = std::min(u64{address} + std::max(length, 1u) - 1, last_address);
    return {address >> page_bits, static_cast<u32>(last >> page_bits)};
}

WatchRanges& ranges_of(Memory& memory, WatchSet set) {
    return set == WatchSet::reads ? memory.read_watches : memory.write_watches;
}

// Gives the range that holds the address, or else the next one above it. This relies on the ranges
// being disjoint, since just one predecessor is looked at.
WatchRanges::const_iterator first_ending_after(const WatchRanges& ranges, u32 address) {
    const auto above = ranges.upper_bound(address);
    return above != ranges.begin() && std::prev(above)->second > address ? std::prev(above) : above;
}

// A range that covers any byte of the page is enough. For page 2, [0x2800, 0x2900) counts, while
// [0x1000, 0x2000) ends where the page begins and does not.
bool covers_page(const WatchRanges& ranges, u32 page) {
    const auto range = first_ending_after(ranges, page << page_bits);
    return range != ranges.end() && range->first >> page_bits <= page;
}

// Ranges that overlap in part are taken whole, in ascending order. Ranges that merely touch
// `wanted` stay.
std::vector<Range> take_overlapping(WatchRanges& ranges, Range wanted) {
    std::vector<Range> taken;
    for (auto it = first_ending_after(ranges, wanted.start); it != ranges.end() && it->first < wanted.end;) {
        taken.push_back({it->first, it->second});
        it = ranges.erase(it);
    }
    return taken;
}

void notify_watchers(Memory& memory, WatchSet set, u32 address, u32 size) {
    if (!memory.hooks) {
        return;
    }
    // A copy, so that the loop below does not depend on `memory.hooks` staying as it is while a
    // hook runs.
    const WatchHooks hooks = *memory.hooks;
    const auto hook = set == WatchSet::reads ? hooks.on_read : hooks.on_write;
    const auto refresh = set == WatchSet::reads ? refresh_fast_read : refresh_fast_write;

    // The ranges are removed before the hooks are called, since the hooks read and write that very memory.
    const auto taken = take_overlapping(ranges_of(memory, set), saturated_range(address, std::max(size, 1u)));
    for (const Range range : taken) {
        hook(hooks.data, hooks.linear_heap_base, memory, range.start, range.end - range.start);
    }
    // Runs after the hooks, and asks the watch sets again instead of just restoring the pages. A
    // page that holds another range, or one that a hook has added, thus stays on the slow path.
    for (const Range range : taken) {
        const PageSpan pages = pages_of(range.start, range.end - range.start);
        for (u32 page = pages.first; page <= pages.last; ++page) {
            refresh(memory, page);
        }
    }
}

/// Refreshes the fast write entry of every virtual page that a region maps onto these physical pages.
void refresh_aliases(Memory& memory, PageSpan physical_pages) {
    // One physical page can appear at several virtual addresses, for instance through `mirror`, so
    // all regions are searched. For a region at 0x14000000 backed by 0x20000000, physical page
    // 0x20003 is virtual page 0x14003.
    for (const auto& [base, region] : memory.regions) {
        const PageSpan backing = pages_of(region.physical_address, region.size);
        const u32 last = std::min(backing.last, physical_pages.last);
        for (u32 page = std::max(backing.first, physical_pages.first); page <= last; ++page) {
            refresh_fast_write(memory, ((base >> page_bits) + page - backing.first) % virtual_page_count);
        }
    }
}

/// Applies `change` to each physical page, and updates the fast table where it returned true.
template <class Change> void change_watched_pages(Memory& memory, PageSpan pages, Change change) {
    // One span from the first to the last changed page, so the regions are walked once. Unchanged
    // pages in between may be refreshed too, which does no harm because a refresh works the entry
    // out anew.
    std::optional<PageSpan> changed;
    for (u32 page = pages.first; page <= pages.last; ++page) {
        if (change(page)) {
            changed = PageSpan{changed ? changed->first : page, page};
        }
    }
    if (changed) {
        refresh_aliases(memory, *changed);
    }
}

bool is_gpu_watched(const Memory& memory, const u8* host_page) {
    return !memory.watched_pages.empty() &&
           memory.watched_pages.contains(memory.physical.physical_of(host_page) >> page_bits);
}

} // namespace

void refresh_fast_read(Memory& memory, u32 page) {
    // Reads heed the watch ranges alone; a page watched for the GPU can still be read the fast
    // way.
    memory.fast_read[page] = covers_page(memory.read_watches, page) ? nullptr : memory.mapped[page];
}

void refresh_fast_write(Memory& memory, u32 page) {
    u8* backing = memory.write_backing[page];
    // Two independent reasons to stay off the fast table: lifting one does not bring the page back
    // while the other holds.
    const bool watched = covers_page(memory.write_watches, page) || is_gpu_watched(memory, backing);
    memory.fast_write[page] = watched ? nullptr : backing;
}

void add_watch_range(Memory& memory, WatchSet set, u32 start, u32 length) {
    const Range added = saturated_range(start, length);
    // An empty range must stop here, as `pages_of` would count it as one byte and take a page off
    // the fast table.
    if (added.start >= added.end) {
        return;
    }
    WatchRanges& ranges = ranges_of(memory, set);
    Range merged = added;
    for (const Range range : take_overlapping(ranges, added)) {
        // Adding [0x1800, 0x2800) to [0x1000, 0x2000) leaves the single range [0x1000, 0x2800),
        // which keeps the set disjoint.
        merged = {std::min(merged.start, range.start), std::max(merged.end, range.end)};
    }
    ranges[merged.start] = merged.end;

    PageTable& fast = set == WatchSet::reads ? memory.fast_read : memory.fast_write;
    // The added part is enough: pages of the older ranges merged into it are off the fast table
    // already.
    const PageSpan pages = pages_of(added.start, added.end - added.start);
    std::fill(fast.data() + pages.first, fast.data() + pages.last + 1, nullptr);
}

void notify_read_watchers(Memory& memory, u32 address, u32 size) {
    notify_watchers(memory, WatchSet::reads, address, size);
}

void notify_write_watchers(Memory& memory, u32 address, u32 size) {
    notify_watchers(memory, WatchSet::writes, address, size);
}

u8* write_page_slow(Memory& memory, u32 address, u32 size) {
    invalidate_page_behind(memory, memory.write_backing[address >> page_bits]);
    notify_write_watchers(memory, address, size);
    // Read again, since a hook is handed the memory and may have changed the mapping.
    return memory.write_backing[address >> page_bits];
}

u64 Memory::watch_pages(u32 physical_address, u32 length) {
    const u64 generation = ++watch_generation;
    change_watched_pages(*this, pages_of(physical_address, length),
                         [&](u32 page) { return watched_pages.try_emplace(page, generation).second; });
    return generation;
}

bool Memory::pages_unchanged_since(u32 physical_address, u32 length, u64 generation) const {
    const PageSpan pages = pages_of(physical_address, length);
    for (u32 page = pages.first; page <= pages.last; ++page) {
        const auto watched = watched_pages.find(page);
        // A missing page was written and not watched since. One watched anew has a later
        // generation: after a write and a new watch at 7, a holder of 6 gets false.
        if (watched == watched_pages.end() || watched->second > generation) {
            return false;
        }
    }
    return true;
}

void Memory::invalidate_pages(u32 physical_address, u32 length) {
    if (watched_pages.empty()) {
        return;
    }
    const size_t before = watched_pages.size();
    change_watched_pages(*this, pages_of(physical_address, length),
                         [&](u32 page) { return watched_pages.erase(page) != 0; });
    // Grows by the number of pages that were really watched, so a write that hits none leaves it
    // alone.
    watched_page_changes += before - watched_pages.size();
}

void invalidate_page_behind(Memory& memory, const u8* host_page) {
    if (host_page != nullptr && !memory.watched_pages.empty()) {
        // A length of 1 is enough, since changes are counted by whole pages.
        memory.invalidate_pages(memory.physical.physical_of(host_page), 1);
    }
}

} // namespace memory
