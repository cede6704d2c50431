/*
 * Keeps the byte claims, holder counts and queues of a discovery run. Claims and releases of bytes
 * go through change_byte, which saves the old values while a journal is open; starts found
 * meanwhile wait in that journal too. A rejected walk can therefore be taken back without its
 * starts ever reaching a queue.
 */
#include "recompiler/discover/state.h"

namespace recompiler::discovery {

std::optional<Start> start_of_pointer(u32 value) {
    // 0x1000 gives ARM at 0x1000 and 0x1003 gives Thumb at 0x1002, but 0x1002 fits neither.
    if ((value & 3) == 2) return std::nullopt;
    return Start{value & ~1u, (value & 1) != 0};
}

State::State(const GuestModule& guest, const std::function<bool()>& go_on)
    : module(guest), keep_running(go_on), byte_kinds(guest.code.size()), byte_modes(guest.code.size()),
      marks(guest.code.size()), holders(guest.code.size() / 2 + 1) {}

void State::change_byte(u32 address, ByteKind kind, u8 modes) {
    const u32 at = offset(address);
    if (byte_kinds[at] == kind && byte_modes[at] == modes) return;
    if (journal) journal->undo.push_back({at, byte_kinds[at], byte_modes[at]});

    const u32 word = address & ~3u;
    // Compares with the last word only, which catches the neighbouring bytes of one claim. Other
    // repeats remain until the gap scan sorts the list.
    const bool noted = !newly_claimed_words.empty() && newly_claimed_words.back() == word;
    if (byte_kinds[at] == ByteKind::unclaimed && !noted) newly_claimed_words.push_back(word);

    byte_kinds[at] = kind;
    byte_modes[at] = modes;
}

void State::claim_instruction(Start at, u32 length) {
    for (u32 i = 0; i < length; ++i) {
        const u32 address = at.address + i;
        // Modes add up, so a byte decoded both as ARM and as Thumb has both bits.
        change_byte(address, ByteKind::instruction, byte_modes[offset(address)] | mode_bit(at.thumb));
    }
}

void State::claim_data(u32 first, u32 size) {
    for (u32 i = 0; i < size; ++i) {
        const u32 address = first + i;
        // A range may run past the top of the address space: from 0xFFFFFFFE, the third byte would
        // be address 0.
        const bool wrapped = address < first;
        if (wrapped || !module.contains(address) || kind_at(address) == ByteKind::instruction) continue;
        change_byte(address, ByteKind::data, byte_modes[offset(address)]);
    }
}

void State::release_data(u32 first, u32 size) {
    for (u32 address = first; address != first + size; ++address) {
        if (module.contains(address) && kind_at(address) == ByteKind::data)
            change_byte(address, ByteKind::unclaimed, byte_modes[offset(address)]);
    }
}

void State::undo_claims(const TentativeJournal& rejected) {
    // Newest first, because a byte that changed twice has two records and must end with the older
    // one.
    for (auto undo = rejected.undo.rbegin(); undo != rejected.undo.rend(); ++undo) {
        byte_kinds[undo->offset] = undo->kind;
        byte_modes[undo->offset] = undo->modes;
    }
}

void State::hold(std::span<const u32> instructions) {
    for (const u32 address : instructions) ++holders[offset(address) / 2];
    held_instructions += instructions.size();
}

void State::release(std::span<const u32> instructions) {
    // Must get the same list that was held, or the unsigned counts go wrong.
    for (const u32 address : instructions) --holders[offset(address) / 2];
    held_instructions -= instructions.size();
}

void State::forget(u32 start) {
    // Comes before the erase, which destroys the list it reads.
    release(functions.at(start).instructions);
    functions.erase(start);
    clear(start, Mark::function_start);
}

void State::queue_call_target(Start start) {
    if (is_new_start(start.address)) queue_start(start, StartKind::Traced);
}

void State::queue_start(Start start, StartKind kind) {
    const QueueItem item{start, kind, kind != StartKind::Pointer && !tentative_trace};
    if (journal)
        journal->deferred.push_back(item);
    else
        enqueue(item);
}

void State::enqueue(const QueueItem& item) {
    (item.kind == StartKind::Pointer ? pointer_queue : main_queue).push_back(item);
}

std::optional<QueueItem> State::next_queued() {
    if (is_stopped()) {
        main_queue.clear();
        pointer_queue.clear();
    }
    // Chosen afresh at each call, so firmer starts found while tracing a pointer go ahead of the
    // remaining pointers.
    std::deque<QueueItem>& queue = main_queue.empty() ? pointer_queue : main_queue;
    if (queue.empty()) return std::nullopt;
    const QueueItem item = queue.front();
    queue.pop_front();
    return item;
}

} // namespace recompiler::discovery
