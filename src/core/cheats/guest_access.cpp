/*
 * Reads and writes guest memory for cheats and notes what the writes replaced. `cheat_write`
 * checks that the place is mapped and that the value differs, saves the old bytes for an
 * enhancement, stores the new ones in the way the region's permissions call for, and last records
 * changed code in the context. Both records keep the first old value of a byte, however often it
 * is written.
 */
#include "core/cheats/guest_access.h"

#include <algorithm>

#include "core/system.h"

namespace core {

namespace {

// An access may run from one region into the next, so its first and last bytes are looked up
// separately.
bool lies_in_regions(const memory::Memory& memory, u32 address, u32 size) {
    return find_region(memory, address) && find_region(memory, address + size - 1);
}

u8 byte_of(u32 value, u32 index) {
    return static_cast<u8>(value >> 8 * index);
}

// `try_emplace` leaves a byte that is already known alone, so its original survives; only
// `written` follows the newest value.
void remember(SavedBytes& saved_bytes, u32 address, u32 size, u32 before, u32 value) {
    for (u32 i = 0; i < size; ++i)
        saved_bytes.try_emplace(address + i, SavedByte{byte_of(before, i)}).first->second.written =
            byte_of(value, i);
}

void store(memory::Memory& memory, u32 address, u32 size, u32 value) {
    switch (size) {
    case 1: return bus_write8(memory, address, static_cast<u8>(value));
    case 2: return bus_write16(memory, address, static_cast<u16>(value));
    default: return bus_write32(memory, address, value);
    }
}

// Goes byte by byte, so that an unaligned write may span two words: two bytes at 0x1003 go to the
// top of word 0x1000 and the bottom of word 0x1004.
void patch_read_only(memory::Memory& memory, u32 address, u32 size, u32 value) {
    for (u32 i = 0; i < size; ++i) {
        const u32 word_address = (address + i) & ~3u, shift = (address + i) % 4 * 8;
        const u32 others = bus_read32(memory, word_address) & ~(0xFFu << shift);
        memory.invalidate_word(word_address, others | u32{byte_of(value, i)} << shift);
    }
}

void remember_code(const System& system, CheatContext& context, u32 address, u32 size, u32 before) {
    // An address below the base wraps to a huge number in the unsigned subtraction, so one
    // comparison tests both ends.
    const auto is_in_module = [&](const CroModule& module) { return address - module.base < module.size; };
    if (!is_executable_code(system, address) && std::ranges::none_of(system.modules.loaded, is_in_module))
        return;
    for (u32 i = 0; i < size; ++i) context.code_before.try_emplace(address + i, byte_of(before, i));
}

} // namespace

bool is_executable_code(const System& system, u32 address) {
    if (!system.title.game) return false;
    const fs::ExHeader::Segment& code = system.title.game->exheader.text;
    return address - code.address < code.mapped_size();
}

u32 cheat_read(System& system, u32 address, u32 size) {
    if (!lies_in_regions(system.memory, address, size)) return 0;
    switch (size) {
    case 1: return bus_read8(system.memory, address);
    case 2: return bus_read16(system.memory, address);
    default: return bus_read32(system.memory, address);
    }
}

void cheat_write(System& system, CheatContext& context, u32 address, u32 size, u32 value) {
    if (!lies_in_regions(system.memory, address, size)) return;
    const u32 before = cheat_read(system, address, size);
    // Only the low `size` bytes count: 0x1234 with size 1 is compared as 0x34. A value that is
    // already there leaves no record.
    if (before == bits(value, 0, 8 * size)) return;

    if (context.saved_bytes) remember(*context.saved_bytes, address, size, before, value);
    if (find_region(system.memory, address)->permissions & memory::permission::write)
        store(system.memory, address, size, value);
    else
        patch_read_only(system.memory, address, size, value);
    remember_code(system, context, address, size, before);
}

} // namespace core
