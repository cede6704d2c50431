// What a probe wrote, so that it can be compared and taken back. Translated code stores through the journal;
// interpreted instructions store as always, under the memory's write recorder. The functions below take both
// into account.
#pragma once

#include <bitset>
#include <map>
#include <utility>
#include <vector>

#include "memory/memory.h"

namespace core {

/// Which bytes were written, by page number.
using WrittenPages = std::map<u32, std::bitset<memory::page_size>>;

/// Addresses with their new bytes, in ascending order.
using NetWrites = std::vector<std::pair<u32, u8>>;

struct UndoJournal {
    struct Entry {
        u8* host = nullptr;
        u32 address = 0;
        u8 old_byte = 0;
    };

    /// Stays empty: as the code's write table, it sends every store to the host.
    memory::PageTable no_pages{memory::virtual_page_count};
    WrittenPages written;
    /// One for each byte, however often it was written.
    std::vector<Entry> entries;
};

/// Stores the low `size` bytes of `value`, and tells no watcher. False if somebody watches the place or it
/// cannot be written; then only some of the bytes may be stored.
bool journaled_write(UndoJournal& journal, memory::Memory& memory, u32 address, u32 value, u32 size);

WrittenPages written_pages(const UndoJournal& journal, const memory::Memory& memory);

/// Only the bytes that differ from what they were.
NetWrites probe_net_writes(const UndoJournal& journal, const memory::Memory& memory);

/// Puts every byte back. A running write recorder starts afresh.
void undo_probe(UndoJournal& journal, memory::Memory& memory);

} // namespace core
