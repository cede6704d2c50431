// The guest's view of memory: a 32-bit address space of 4 KiB pages laid over the physical memories,
// with the watches that tell the GPU when the processor touches what it copied. No access fails: an
// unmapped byte reads as 0, a write to it is dropped, and both are noted. Emulation thread only.
#pragma once

#include <cstring>
#include <functional>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

#include "base/types.h"
#include "base/zeroed_memory.h"
#include "memory/physical.h"
#include "memory/write_recorder.h"

namespace memory {

struct Memory;

inline constexpr u32 virtual_page_count = 1u << (32 - page_bits);

/// Where the guest and the GPU service see VRAM.
inline constexpr u32 vram_virtual_base = 0x1F000000;
/// The linear heap maps FCRAM one to one, over at most this many bytes from its base.
inline constexpr u32 linear_heap_span = 0x10000000;

namespace permission {
inline constexpr u32 read = 1;
inline constexpr u32 write = 2;
inline constexpr u32 execute = 4;
inline constexpr u32 read_write = read | write;
} // namespace permission

/// What a memory query reports a region to be.
enum class MemoryState : u32 {
    Free = 0,
    Static = 3,
    Code = 4,
    Private = 5,
    Shared = 6,
    Continuous = 7,
    Aliased = 8,
    Mirror = 9,
    Locked = 11,
};

struct MemoryRegion {
    u32 base = 0;
    u32 size = 0;
    u32 physical_address = 0;
    u32 permissions = 0;
    MemoryState state = MemoryState::Free;

    u64 end() const { return u64{base} + size; }
    bool operator==(const MemoryRegion&) const = default;
};

/// A mapped region, or the free gap between two (no permissions, state `Free`).
struct MemoryInfo {
    u32 base = 0;
    u32 size = 0;
    u32 permissions = 0;
    MemoryState state = MemoryState::Free;

    bool operator==(const MemoryInfo&) const = default;
};

/// The physical pages that reads and writes of a virtual page reach; each may be `no_physical_address`.
struct PageMapping {
    u32 page = 0;
    u32 read_target = no_physical_address;
    u32 write_target = no_physical_address;

    bool operator==(const PageMapping&) const = default;
};

/// Host pointers to whole pages, indexed by `address >> page_bits`; null where there is none.
using PageTable = base::ZeroedArray<u8*>;

enum class WatchSet : u8 { reads, writes };

/// Disjoint ranges of guest addresses, from start to exclusive end.
using WatchRanges = std::map<u32, u32>;

/// What is called before the processor first touches a watch range, with the whole range.
struct WatchHooks {
    using Hook = void (*)(void* data, u32 linear_heap_base, Memory& memory, u32 start, u32 size);

    Hook on_read = nullptr;
    Hook on_write = nullptr;
    void* data = nullptr;
    u32 linear_heap_base = 0;
};

struct UnmappedAccesses {
    u64 total = 0;
    /// Keyed by the page's first address.
    std::map<u32, u32> per_page;
};

struct Memory {
    explicit Memory(u8 model = 0, u32 application_size = default_application_size);

    /// Maps `length` bytes, rounded up to whole pages, as a region of its own: regions never overlap. A page
    /// without physical memory is logged and left absent.
    void map_physical(u32 address, u32 physical_address, u32 length, u32 permissions, MemoryState state);
    /// Unmaps `length` bytes, rounded DOWN to whole pages, and cuts the range out of the regions it overlaps.
    void unmap(u32 address, u32 length);
    /// Maps what lies behind `source` at `destination` too, readable and writable. Stops with false at the
    /// first source address outside every region; what was mirrored until then stays.
    bool mirror(u32 destination, u32 source, u32 length);
    MemoryInfo query(u32 address) const;
    /// Every page of [first_page, end_page) that can be read or written, in ascending order.
    std::vector<PageMapping> mapped_pages(u32 first_page = 0, u32 end_page = virtual_page_count) const;

    /// "Mapped" means readable.
    bool is_mapped(u32 address) const { return mapped[address >> page_bits] != nullptr; }
    bool is_range_mapped(u32 address, u64 length) const;

    /// Copies for the host: they call no watch hook and are not recorded. GPU-watched pages that they write
    /// count as changed.
    void read_bytes(u32 address, std::span<u8> destination);
    void write_bytes(u32 address, std::span<const u8> source);
    /// Reads up to a NUL, an unmapped page or `max_length` bytes; invalid UTF-8 becomes U+FFFD.
    std::string read_cstring(u32 address, u32 max_length);
    /// Patches a word of readable memory, also where the guest may not write. False unless all four bytes
    /// were written. Calls no watch hook and is not recorded.
    bool invalidate_word(u32 address, u32 value);

    /// Watches physical pages for writes, and gives the generation to ask `pages_unchanged_since` with.
    u64 watch_pages(u32 physical_address, u32 length);
    bool pages_unchanged_since(u32 physical_address, u32 length, u64 generation) const;
    /// Counts the pages as changed. Whoever writes through a host pointer must call it.
    void invalidate_pages(u32 physical_address, u32 length);

    PhysicalMemory physical;

    /// Every readable page, and every writable one.
    PageTable mapped;
    PageTable write_backing;
    /// The readable and the writable pages, less those that something watches: they take the slow path.
    PageTable fast_read;
    PageTable fast_write;

    /// Keyed by base address.
    std::map<u32, MemoryRegion> regions;

    WatchRanges read_watches;
    WatchRanges write_watches;
    /// Present only while guest instructions run, so that the host's own accesses do not use up the ranges.
    std::optional<WatchHooks> hooks;

    /// Physical page number to the generation at which the GPU began to watch it.
    std::unordered_map<u32, u64> watched_pages;
    u64 watch_generation = 0;
    /// Grows whenever a watched page changes: while it stands still, nobody need ask about single pages.
    u64 watched_page_changes = 0;
    /// Called with physical pages before they are given out anew. Data for their last owner has to arrive by
    /// then, and never later.
    std::function<void(u32 physical_address, u32 length)> before_reuse;

    UnmappedAccesses unmapped_accesses;
    WriteRecorder recorder;
};

/// The region that holds the address, or null. The pointer lasts until the next map or unmap.
const MemoryRegion* find_region(const Memory& memory, u32 address);

/// Counts the access, and logs the first one of each page.
void note_unmapped_access(Memory& memory, u32 address);

/// Writes wholly inside one physical memory, or logs and gives false. GPU-watched pages count as changed
/// either way.
bool write_physical(Memory& memory, u32 physical_address, std::span<const u8> source);

/// Watches a range until the processor first touches it. Ranges of one set that overlap are merged.
void add_watch_range(Memory& memory, WatchSet set, u32 start, u32 length);
/// Remove every range that the access overlaps, and call the hook for each. Without hooks they do nothing.
void notify_read_watchers(Memory& memory, u32 address, u32 size);
void notify_write_watchers(Memory& memory, u32 address, u32 size);
/// Tells the watchers of a write that stays within one page. Gives that page, or null if it is not writable.
u8* write_page_slow(Memory& memory, u32 address, u32 size);

/// Each start replaces the recording that is under way.
void start_write_recording(Memory& memory);
void start_write_recording_limited(Memory& memory);
void stop_write_recording(Memory& memory);
/// Remembers the present value of up to four bytes that are about to be written; nothing unless recording.
void record_write(Memory& memory, u32 address, u32 size);

/// What `bus_read` and `bus_write` do when the fast tables cannot serve; `size` is 1, 2 or 4.
u32 bus_read_slow(Memory& memory, u32 address, u32 size);
void bus_write_slow(Memory& memory, u32 address, u32 size, u32 value);

/// A load as the processor makes it: little-endian, at any alignment, seen by the watchers.
template <class T> [[gnu::always_inline]] inline T bus_read(Memory& memory, u32 address) {
    const u8* page = memory.fast_read[address >> page_bits];
    const u32 offset = address & page_offset_mask;
    if (page == nullptr || offset > page_size - sizeof(T)) [[unlikely]] {
        return static_cast<T>(bus_read_slow(memory, address, sizeof(T)));
    }
    T value;
    std::memcpy(&value, page + offset, sizeof value);
    return value;
}

/// A store as the processor makes it: seen by the recorder, then by the watchers.
template <class T> [[gnu::always_inline]] inline void bus_write(Memory& memory, u32 address, T value) {
    u8* page = memory.fast_write[address >> page_bits];
    const u32 offset = address & page_offset_mask;
    if (page == nullptr || offset > page_size - sizeof(T) || memory.recorder.on()) [[unlikely]] {
        bus_write_slow(memory, address, sizeof(T), value);
        return;
    }
    std::memcpy(page + offset, &value, sizeof value);
}

inline u8 bus_read8(Memory& memory, u32 address) {
    return bus_read<u8>(memory, address);
}
inline u16 bus_read16(Memory& memory, u32 address) {
    return bus_read<u16>(memory, address);
}
inline u32 bus_read32(Memory& memory, u32 address) {
    return bus_read<u32>(memory, address);
}
inline void bus_write8(Memory& memory, u32 address, u8 value) {
    bus_write(memory, address, value);
}
inline void bus_write16(Memory& memory, u32 address, u16 value) {
    bus_write(memory, address, value);
}
inline void bus_write32(Memory& memory, u32 address, u32 value) {
    bus_write(memory, address, value);
}

/// Word number `index` of an array of words, such as a command buffer.
inline u32 read_word(Memory& memory, u32 base, u32 index) {
    return bus_read32(memory, base + 4 * index);
}
inline void write_word(Memory& memory, u32 base, u32 index, u32 value) {
    bus_write32(memory, base + 4 * index, value);
}

struct StaticBuffer {
    u32 address = 0;
    u32 size = 0;
};

/// The receive buffer that a thread has set up in descriptor `index` of its thread-local storage.
StaticBuffer static_buffer(Memory& memory, u32 tls_address, u32 index);

} // namespace memory
