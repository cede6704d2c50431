/*
 * Keeps what bytes held before a probe stored to them, so that its stores can be listed, compared
 * and taken back. The old bytes lie in two places, the journal's entries and the memory's write
 * recorder, and the functions that read them merge both. For a byte in both, the recorder's value
 * is never the earlier one, which fixes the order in which undo_probe restores.
 */
#include "core/recompiled/journal.h"

#include <algorithm>

namespace core {

namespace {

/// The byte from before the probe. An interpreted instruction may already have changed it.
u8 original_byte(const memory::Memory& memory, u32 address, u8 present) {
    return memory.recorder.old_value(address).value_or(present);
}

/// The newest first, since two addresses may be the same byte.
template <class Visit> void for_each_recorded(const memory::Memory& memory, Visit visit) {
    const auto recorded = memory.recorder.old_bytes();
    for (auto old = recorded.rbegin(); old != recorded.rend(); ++old) {
        const auto [address, old_byte] = *old;
        // Stores to pages that cannot be written were dropped.
        if (u8* page = memory.write_backing[address >> memory::page_bits])
            visit(UndoJournal::Entry{page + (address & memory::page_offset_mask), address, old_byte});
    }
}

} // namespace

bool journaled_write(UndoJournal& journal, memory::Memory& memory, u32 address, u32 value, u32 size) {
    while (size != 0) {
        u8* const page = memory.fast_write[address >> memory::page_bits];
        if (!page) return false;
        std::bitset<memory::page_size>& written = journal.written[address >> memory::page_bits];
        // Ends at the page border, and the outer loop looks up the next page. Four bytes that
        // begin two before the border go two to each page.
        for (u32 offset = address & memory::page_offset_mask; size != 0 && offset < memory::page_size;
             ++offset) {
            // Only the first store to a byte is entered. A later one would save the probe's own
            // value as the old one.
            if (!written[offset])
                journal.entries.push_back(
                    {page + offset, address, original_byte(memory, address, page[offset])});
            written[offset] = true;
            page[offset] = static_cast<u8>(value);
            value >>= 8;
            ++address;
            --size;
        }
    }
    return true;
}

WrittenPages written_pages(const UndoJournal& journal, const memory::Memory& memory) {
    WrittenPages pages = journal.written;
    for_each_recorded(memory, [&](const UndoJournal::Entry& entry) {
        pages[entry.address >> memory::page_bits][entry.address & memory::page_offset_mask] = true;
    });
    return pages;
}

NetWrites probe_net_writes(const UndoJournal& journal, const memory::Memory& memory) {
    NetWrites writes;
    const auto add_if_changed = [&](const UndoJournal::Entry& entry) {
        if (*entry.host != entry.old_byte) writes.emplace_back(entry.address, *entry.host);
    };
    std::ranges::for_each(journal.entries, add_if_changed);
    for_each_recorded(memory, add_if_changed);
    std::ranges::sort(writes);
    // A byte in both lists may have been added twice, with the same address and present value.
    // Sorting has put the two side by side.
    writes.erase(std::unique(writes.begin(), writes.end()), writes.end());
    return writes;
}

void undo_probe(UndoJournal& journal, memory::Memory& memory) {
    const auto restore = [](const UndoJournal::Entry& entry) { *entry.host = entry.old_byte; };
    // If translated code changed 1 to 2 and an interpreted store then made it 3, this gives 2 and
    // the journal gives 1. The other order would leave 2.
    for_each_recorded(memory, restore);
    if (memory.recorder.on()) start_write_recording(memory);
    // Backwards, since two addresses may be the same byte.
    std::for_each(journal.entries.rbegin(), journal.entries.rend(), restore);
    // Both go together: a bit left in `written` would keep the next store to that byte out of the
    // journal.
    journal.entries.clear();
    journal.written.clear();
}

} // namespace core
