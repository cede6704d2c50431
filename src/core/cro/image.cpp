/*
 * Reads a module's header and tables from guest memory and bounds the work that they can cause.
 * The constructor measures how much of the given size is mapped and derives an allowance from it.
 * `entries`, `entries_at` and `name_at` draw on that allowance and give nothing more once it is
 * used up. Header words and single segments are read directly and cost nothing.
 */
#include "core/cro/image.h"

#include <algorithm>
#include <utility>

#include "core/cro/log.h"
#include "memory/memory.h"

namespace core {

namespace {

constexpr u32 max_name_length = 512;

/// Far more than any module has. Mirrors can make all 4 GiB look like one image.
constexpr u32 max_table_bytes = 16 << 20;

/// A load passes over no table more than three times.
constexpr u64 walks_allowed = 8;

// The header's word is used as an address, so the header must be rebased before this is called.
u32 segment_entry(const CroImage& image, u32 index) {
    return cro_read_word(image, fs::cro::segments.offset_at) + index * fs::cro::segments.entry_size;
}

CroSegment segment_at(memory::Memory& memory, u32 entry) {
    // Numbers beyond the last kind count as `Bss`, so 7 becomes 3; this keeps `kind_name` inside
    // its array.
    const u32 kind = std::min(read_word(memory, entry, 2), static_cast<u32>(SegmentKind::Bss));
    return {read_word(memory, entry, 0), read_word(memory, entry, 1), static_cast<SegmentKind>(kind)};
}

} // namespace

CroImage::CroImage(memory::Memory& guest_memory, u32 base_address, u32 given_size)
    : memory(guest_memory), base(base_address), size(given_size) {
    const u32 limit = std::min(size, max_table_bytes);
    while (extent < limit && memory.is_mapped(static_cast<u32>(base + extent))) extent += memory::page_size;
    // Reckoned from whole pages, before `extent` is cut back to the limit. An unmapped base leaves
    // both at 0.
    allowance = walks_allowed * extent;
    extent = std::min<u64>(extent, limit);
}

std::vector<u32> CroImage::entries(fs::cro::Table table) {
    return entries_at(base + table.offset_at, table.entry_size);
}

std::vector<u32> CroImage::entries_at(u32 description, u32 entry_size) {
    const u32 first = read_word(memory, description, 0);
    const u32 stated = read_word(memory, description, 1);
    // No more entries than the module could hold: 0x1000 bytes have room for 341 entries of 12
    // bytes.
    const u64 count = std::min<u64>(stated, extent / entry_size);
    if (count < stated) warn_once();
    if (!may_walk(count * entry_size)) return {};

    std::vector<u32> addresses(count);
    for (u32 index = 0; index < count; ++index) addresses[index] = first + index * entry_size;
    return addresses;
}

std::string CroImage::name_at(u32 address) {
    if (address == 0 || allowance == 0) return {};
    std::string name = memory.read_cstring(address, max_name_length);
    // Charged afterwards, as the length is known only now. The name that uses up the allowance is
    // still given.
    may_walk(name.size());
    return name;
}

bool CroImage::may_walk(u64 bytes) {
    const bool allowed = bytes <= allowance;
    // A refusal uses up the rest: with 100 left, 60 bytes pass and leave 40, the next 60 are
    // refused and leave 0.
    allowance -= std::min(bytes, allowance);
    if (!allowed) warn_once();
    return allowed;
}

void CroImage::warn_once() {
    if (std::exchange(warned, true)) return;
    cro_log.warn("CRO at 0x{:08X}: its tables do not fit its 0x{:X} bytes, so some entries are left out",
                 base, extent);
}

std::string_view kind_name(SegmentKind kind) {
    // Must stay in the order of `SegmentKind`, whose value is the index.
    constexpr std::string_view names[] = {"Code", "RoData", "Data", "Bss"};
    return names[static_cast<size_t>(kind)];
}

u32 cro_read_word(const CroImage& image, u32 offset) {
    return bus_read32(image.memory, image.base + offset);
}

void cro_write_word(const CroImage& image, u32 offset, u32 value) {
    bus_write32(image.memory, image.base + offset, value);
}

std::optional<CroSegment> cro_segment(const CroImage& image, u32 index) {
    if (index >= cro_read_word(image, fs::cro::segments.count_at())) return std::nullopt;
    return segment_at(image.memory, segment_entry(image, index));
}

std::vector<CroSegment> cro_segments(CroImage& image) {
    std::vector<CroSegment> segments;
    for (const u32 entry : image.entries(fs::cro::segments))
        segments.push_back(segment_at(image.memory, entry));
    return segments;
}

void cro_write_segment(const CroImage& image, u32 index, u32 offset) {
    // The offset is an entry's first word, so the entry's address is also the offset's.
    bus_write32(image.memory, segment_entry(image, index), offset);
}

std::optional<u32> resolve_tag(const CroImage& image, u32 tag) {
    const auto segment = cro_segment(image, fs::cro::tag_segment(tag));
    // An offset equal to the size is already outside: in a segment of 0x200 bytes, 0x1FF resolves
    // and 0x200 gives nothing.
    if (!segment || fs::cro::tag_offset(tag) >= segment->size) return std::nullopt;
    return segment->offset + fs::cro::tag_offset(tag);
}

} // namespace core
