// Reading and writing guest memory, and the write recorder.
#include <algorithm>
#include <array>
#include <bit>

#include "base/text.h"
#include "memory/internal.h"

namespace memory {

static_assert(std::endian::native == std::endian::little, "guest values are copied as they lie in memory");

namespace {

using WordBytes = std::array<u8, 4>;

// From 1 at a page's last byte up to `page_size` at its start. It is never 0, so the loops that
// copy by this amount always advance.
size_t bytes_left_in_page(u32 address) {
    return page_size - (address & page_offset_mask);
}

// Four bytes that start two bytes before a page's end straddle, as 4 > 2; two bytes there just
// fit.
bool straddles_pages(u32 address, u32 size) {
    return size > bytes_left_in_page(address);
}

} // namespace

void note_unmapped_access(Memory& memory, u32 address) {
    ++memory.unmapped_accesses.total;
    // The entry is inserted with 0 only if the page has none yet. Every access is counted, but
    // only the first one to each page is logged.
    const auto [entry, is_first] =
        memory.unmapped_accesses.per_page.try_emplace(address & ~page_offset_mask, 0);
    ++entry->second;
    if (is_first) {
        memory_log.warn("access to unmapped guest address 0x{:08X}", address);
    }
}

// Goes page by page, because neighbouring guest pages need not be neighbours in the computer's
// memory. An unmapped page gives zeros for its part, and the reading goes on behind it.
void Memory::read_bytes(u32 address, std::span<u8> destination) {
    while (!destination.empty()) {
        const size_t count = std::min(destination.size(), bytes_left_in_page(address));
        if (const u8* page = mapped[address >> page_bits]) {
            // The destination may itself lie in guest memory and overlap the source, which
            // `memcpy` would not allow.
            std::memmove(destination.data(), page + (address & page_offset_mask), count);
        } else {
            note_unmapped_access(*this, address);
            std::memset(destination.data(), 0, count);
        }
        address += static_cast<u32>(count);
        destination = destination.subspan(count);
    }
}

void Memory::write_bytes(u32 address, std::span<const u8> source) {
    while (!source.empty()) {
        const size_t count = std::min(source.size(), bytes_left_in_page(address));
        // Pages are looked up in `write_backing`, not in `mapped` as for reading. A page without
        // backing is noted and its part of the source skipped; the following pages are still
        // written.
        if (u8* page = write_backing[address >> page_bits]) {
            std::memmove(page + (address & page_offset_mask), source.data(), count);
            invalidate_page_behind(*this, page);
        } else {
            note_unmapped_access(*this, address);
        }
        address += static_cast<u32>(count);
        source = source.subspan(count);
    }
}

std::string Memory::read_cstring(u32 address, u32 max_length) {
    std::string text;
    // An unmapped byte reads as the NUL that ends the text.
    while (text.size() < max_length) {
        const u8 byte = bus_read8(*this, address++);
        if (byte == 0) {
            break;
        }
        text.push_back(static_cast<char>(byte));
    }
    return base::lossy_utf8(text);
}

// Stores the word as well as invalidating its pages. It goes byte by byte because the word may lie
// across two pages; both ends are invalidated, which is the same page twice when it does not. On
// false, bytes before the unmapped page have already been stored.
bool Memory::invalidate_word(u32 address, u32 value) {
    invalidate_page_behind(*this, mapped[address >> page_bits]);
    invalidate_page_behind(*this, mapped[(address + 3) >> page_bits]);
    for (const u8 byte : std::bit_cast<WordBytes>(value)) {
        u8* page = mapped[address >> page_bits];
        if (page == nullptr) {
            return false;
        }
        page[address++ & page_offset_mask] = byte;
    }
    return true;
}

bool write_physical(Memory& memory, u32 physical_address, std::span<const u8> source) {
    memory.invalidate_pages(physical_address, static_cast<u32>(source.size()));
    // The whole range is looked up at once, so the write is done completely or not at all. The
    // pages are invalidated in either case.
    u8* target = memory.physical.host_pointer(physical_address, source.size());
    if (target == nullptr) {
        memory_log.error("write of {} bytes to unbacked physical address 0x{:08X}", source.size(),
                         physical_address);
        return false;
    }
    std::copy(source.begin(), source.end(), target);
    return true;
}

u32 bus_read_slow(Memory& memory, u32 address, u32 size) {
    notify_read_watchers(memory, address, size);
    // Zeroed so that a narrow value is extended with zeros: a byte of 0x80 gives 0x00000080.
    // `size` must be at most 4.
    WordBytes bytes{};
    memory.read_bytes(address, std::span(bytes).first(size));
    return std::bit_cast<u32>(bytes);
}

void bus_write_slow(Memory& memory, u32 address, u32 size, u32 value) {
    // Has to come before the store, since it reads the bytes that are about to be overwritten.
    record_write(memory, address, size);
    const auto bytes = std::bit_cast<WordBytes>(value);
    // The path below has a pointer to one page only, so a value across two pages goes through
    // `write_bytes`.
    if (straddles_pages(address, size)) {
        notify_write_watchers(memory, address, size);
        memory.write_bytes(address, std::span(bytes).first(size));
        return;
    }
    u8* page = memory.fast_write[address >> page_bits];
    if (page == nullptr) {
        page = write_page_slow(memory, address, size);
    }
    if (page == nullptr) {
        note_unmapped_access(memory, address);
        return;
    }
    // Stores the low bytes of the value: for 0x11223344 and a size of 2, these are 0x44 and then
    // 0x33.
    std::memcpy(page + (address & page_offset_mask), bytes.data(), size);
}

void start_write_recording(Memory& memory) {
    memory.recorder.start(false);
}

void start_write_recording_limited(Memory& memory) {
    memory.recorder.start(true);
}

void stop_write_recording(Memory& memory) {
    memory.recorder.stop();
}

// Notes the old value of each byte, at most four, under its own address. It does nothing while the
// recorder is off or after it has overflowed.
void record_write(Memory& memory, u32 address, u32 size) {
    if (!memory.recorder.on() || memory.recorder.overflowed()) {
        return;
    }
    WordBytes bytes{};
    const std::span<u8> old_bytes = std::span(bytes).first(std::min<size_t>(size, bytes.size()));
    memory.read_bytes(address, old_bytes);
    for (const u8 byte : old_bytes) {
        memory.recorder.note(address++, byte);
    }
}

// Each descriptor takes two words, first the size from bit 14 up, then the address. Index 2 lies
// at 0x180 + 16 = 0x190 from `tls_address`, and a first word of 0x00400000 gives a size of 0x100.
StaticBuffer static_buffer(Memory& memory, u32 tls_address, u32 index) {
    constexpr u32 descriptors_offset = 0x180;
    constexpr u32 size_shift = 14;
    const u32 descriptor = tls_address + descriptors_offset + 8 * index;
    const u32 size = read_word(memory, descriptor, 0) >> size_shift;
    return {read_word(memory, descriptor, 1), size};
}

} // namespace memory
