// Random mapping, watching, reading and writing, against a model that has no page tables and no fast paths.
#include <algorithm>
#include <random>
#include <set>

#include <doctest/doctest.h>

#include "memory/memory.h"

using namespace memory;

namespace {

/// The virtual pages in play lie on both sides of the end of the address space.
constexpr u32 pages_per_side = 8;
constexpr u32 lowest_address = 0 - pages_per_side * page_size;
constexpr u32 window_size = 2 * pages_per_side * page_size;
constexpr u32 physical_pages = 10;
constexpr u32 physical_size = physical_pages * page_size;

struct HookCall {
    WatchSet set;
    u32 start;
    u32 size;

    auto operator<=>(const HookCall&) const = default;
};

struct Model {
    struct Page {
        u32 offset;
        u32 permissions;
    };

    std::map<u32, Page> pages;
    std::vector<u8> bytes = std::vector<u8>(physical_size);
    /// A watch range is kept as the call that it will cause.
    std::set<HookCall> watches;
    std::map<u32, u64> watched_pages;
    std::vector<HookCall> calls;

    std::optional<u32> offset_of(u32 address, u32 needed) const {
        const auto page = pages.find(address / page_size);
        if (page == pages.end() || (page->second.permissions & needed) != needed) return std::nullopt;
        return page->second.offset + address % page_size;
    }

    u8 read(u32 address) const {
        const auto offset = offset_of(address, permission::read);
        return offset ? bytes[*offset] : 0;
    }

    void write_physical(u32 offset, u8 value) {
        bytes[offset] = value;
        watched_pages.erase(offset / page_size);
    }

    void write(u32 address, u8 value) {
        if (const auto offset = offset_of(address, permission::write)) write_physical(*offset, value);
    }

    static u32 end_of(u32 start, u32 size) {
        return static_cast<u32>(std::min<u64>(u64{start} + size, 0xFFFFFFFF));
    }

    std::vector<HookCall> take_watches(WatchSet set, u32 start, u32 size) {
        std::vector<HookCall> taken;
        std::erase_if(watches, [&](const HookCall& watch) {
            const bool overlaps =
                watch.set == set && watch.start < end_of(start, size) && start < watch.start + watch.size;
            if (overlaps) taken.push_back(watch);
            return overlaps;
        });
        return taken;
    }

    void add_watch(WatchSet set, u32 start, u32 size) {
        u32 end = end_of(start, size);
        if (start == end) return;
        for (const HookCall& watch : take_watches(set, start, size)) {
            start = std::min(start, watch.start);
            end = std::max(end, watch.start + watch.size);
        }
        watches.insert({set, start, end - start});
    }

    bool is_watched(WatchSet set, u32 page) const {
        return std::any_of(watches.begin(), watches.end(), [&](const HookCall& watch) {
            return watch.set == set && watch.start / page_size <= page &&
                   page <= (watch.start + watch.size - 1) / page_size;
        });
    }
};

class Comparison {
public:
    Comparison() {
        memory.hooks = WatchHooks{note_call<WatchSet::reads>, note_call<WatchSet::writes>, &calls, 0};
    }

    void do_something() {
        constexpr void (Comparison::*actions[])() = {
            &Comparison::map,    &Comparison::map,         &Comparison::unmap,
            &Comparison::mirror, &Comparison::watch_range, &Comparison::watch_pages,
            &Comparison::load,   &Comparison::load,        &Comparison::store,
            &Comparison::store,  &Comparison::copy,        &Comparison::write_directly,
        };
        (this->*actions[below(std::size(actions))])();
    }

    void check() {
        REQUIRE(calls == model.calls);
        calls.clear();
        model.calls.clear();
        for (u32 offset = 0; offset < window_size; offset += page_size) check_page(lowest_address + offset);
        for (u32 page = 0; page < physical_pages; ++page) {
            const u64 generation = memory.watch_generation - std::min<u64>(below(4), memory.watch_generation);
            const bool unchanged =
                model.watched_pages.contains(page) && model.watched_pages[page] <= generation;
            REQUIRE(memory.pages_unchanged_since(fcram_base + page * page_size, 1, generation) == unchanged);
        }
        REQUIRE(std::memcmp(memory.physical.fcram.data(), model.bytes.data(), physical_size) == 0);
    }

private:
    template <WatchSet set> static void note_call(void* data, u32, Memory&, u32 start, u32 size) {
        static_cast<std::vector<HookCall>*>(data)->push_back({set, start, size});
    }

    struct PageRun {
        u32 address;
        u32 count;
    };

    u32 below(size_t bound) { return static_cast<u32>(random() % bound); }

    /// Half of the addresses lie so near the end of a page that an access may straddle it.
    u32 any_address() {
        const u32 address = lowest_address + below(window_size);
        return below(2) == 0 ? address : (address | page_offset_mask) - below(4);
    }

    PageRun any_run() {
        const u32 first = below(2 * pages_per_side);
        return {lowest_address + first * page_size,
                std::min(1 + below(4), pages_per_side - first % pages_per_side)};
    }

    void unmap_run(PageRun run) {
        memory.unmap(run.address, run.count * page_size);
        for (u32 i = 0; i < run.count; ++i) model.pages.erase(run.address / page_size + i);
    }

    void unmap() { unmap_run(any_run()); }

    void map() {
        const PageRun run = any_run();
        const u32 offset = below(physical_pages - run.count + 1) * page_size;
        const u32 permissions = below(2) == 0 ? permission::read_write : below(4);
        unmap_run(run);
        memory.map_physical(run.address, fcram_base + offset, run.count * page_size - below(page_size),
                            permissions, MemoryState::Private);
        for (u32 i = 0; i < run.count; ++i)
            model.pages[run.address / page_size + i] = {offset + i * page_size, permissions};
    }

    void mirror() {
        const PageRun run = any_run();
        const u32 source = run.address ^ lowest_address;
        unmap_run(run);
        u32 done = 0;
        for (; done < run.count && model.pages.contains(source / page_size + done); ++done) {
            model.pages[run.address / page_size + done] = {model.pages[source / page_size + done].offset,
                                                           permission::read_write};
        }
        REQUIRE(memory.mirror(run.address, source, run.count * page_size) == (done == run.count));
    }

    void watch_range() {
        const auto set = static_cast<WatchSet>(below(2));
        const u32 start = any_address();
        const u32 size = below(2) == 0 ? below(8) : below(2 * page_size);
        add_watch_range(memory, set, start, size);
        model.add_watch(set, start, size);
    }

    void watch_pages() {
        const u32 offset = below(physical_size - 2 * page_size);
        const u32 size = 1 + below(2 * page_size);
        const u64 generation = memory.watch_pages(fcram_base + offset, size);
        for (u32 page = offset / page_size; page <= (offset + size - 1) / page_size; ++page) {
            model.watched_pages.try_emplace(page, generation);
        }
    }

    void load() {
        const u32 address = any_address();
        const u32 size = 1u << below(3);
        model.calls = model.take_watches(WatchSet::reads, address, size);
        u32 expected = 0;
        for (u32 i = 0; i < size; ++i) expected |= u32{model.read(address + i)} << 8 * i;
        REQUIRE(expected == (size == 1   ? bus_read8(memory, address)
                             : size == 2 ? bus_read16(memory, address)
                                         : bus_read32(memory, address)));
    }

    void store() {
        const u32 address = any_address();
        const u32 size = 1u << below(3);
        const u32 value = static_cast<u32>(random());
        model.calls = model.take_watches(WatchSet::writes, address, size);
        for (u32 i = 0; i < size; ++i) model.write(address + i, static_cast<u8>(value >> 8 * i));
        if (size == 1) bus_write8(memory, address, static_cast<u8>(value));
        if (size == 2) bus_write16(memory, address, static_cast<u16>(value));
        if (size == 4) bus_write32(memory, address, value);
    }

    void copy() {
        const u32 from = any_address();
        const u32 to = any_address();
        std::vector<u8> bytes(below(8) == 0 ? below(2 * page_size) : below(16), 0xEE);
        std::vector<u8> expected;
        for (u32 i = 0; i < bytes.size(); ++i) expected.push_back(model.read(from + i));
        memory.read_bytes(from, bytes);
        REQUIRE(bytes == expected);
        memory.write_bytes(to, bytes);
        for (u32 i = 0; i < bytes.size(); ++i) model.write(to + i, bytes[i]);
    }

    void write_directly() {
        const std::vector<u8> bytes(1 + below(page_size), static_cast<u8>(random()));
        const u32 offset = below(physical_size - bytes.size());
        REQUIRE(write_physical(memory, fcram_base + offset, bytes));
        for (u32 i = 0; i < bytes.size(); ++i) model.write_physical(offset + i, bytes[i]);
    }

    /// A page must be fast exactly when nothing watches it.
    void check_page(u32 address) {
        const u32 page = address / page_size;
        const auto written = model.offset_of(address, permission::write);
        const bool fast_read =
            model.offset_of(address, permission::read) && !model.is_watched(WatchSet::reads, page);
        const bool fast_write = written && !model.is_watched(WatchSet::writes, page) &&
                                !model.watched_pages.contains(*written / page_size);
        REQUIRE((memory.fast_read[page] != nullptr) == fast_read);
        REQUIRE((memory.fast_write[page] != nullptr) == fast_write);

        const MemoryRegion* region = find_region(memory, address);
        REQUIRE((region != nullptr) == model.pages.contains(page));
        if (region != nullptr) {
            REQUIRE(region->physical_address + (address - region->base) ==
                    fcram_base + model.pages[page].offset);
            REQUIRE(region->permissions == model.pages[page].permissions);
        }
    }

    std::mt19937 random{1};
    Memory memory;
    std::vector<HookCall> calls;
    Model model;
};

} // namespace

TEST_CASE("memory behaves like its model") {
    Comparison comparison;
    for (int step = 0; step < 40'000; ++step) {
        CAPTURE(step);
        comparison.do_something();
        comparison.check();
    }
}
