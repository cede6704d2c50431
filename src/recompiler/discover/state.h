// What one run of discovery knows: who claimed which byte, the starts still to trace, and the
// journal that takes back a tentative walk. Private to discovery. Every set of addresses is a bit in
// a flat array, since a walk asks several of them at each instruction.
#pragma once

#include <deque>
#include <map>
#include <optional>
#include <set>
#include <span>
#include <vector>

#include "recompiler/discover/discover.h"

namespace recompiler::discovery {

struct Start {
    u32 address = 0;
    bool thumb = false;

    bool operator==(const Start&) const = default;
};

/// The start that a code pointer names; none for an ARM address that is not aligned.
std::optional<Start> start_of_pointer(u32 value);

struct QueueItem {
    Start start;
    StartKind kind = StartKind::Traced;
    bool firm = false; // traced without asking whether it looks like code
};

/// The sets that an address of the code can be in.
enum class Mark : u16 {
    function_start = 1 << 0,
    speculative = 1 << 1, // a function start that came from an item that was not firm
    split_start = 1 << 2, // while large functions are cut up, a branch here is a tail call
    visited = 1 << 3,     // by the walk under way
    tried_arm = 1 << 4,   // rejected, or dropped without a walk
    tried_thumb = 1 << 5,
    shared_arm = 1 << 6, // another function also begins or goes on here
    shared_thumb = 1 << 7,
    overridden = 1 << 8, // hand-written code takes over here
    in_table = 1 << 9,   // an entry of a jump table of the walk under way lies here or leads here
};

inline Mark tried_mark(bool thumb) {
    return thumb ? Mark::tried_thumb : Mark::tried_arm;
}
inline Mark shared_mark(bool thumb) {
    return thumb ? Mark::shared_thumb : Mark::shared_arm;
}

struct TentativeJournal {
    struct Undo {
        u32 offset;
        ByteKind kind;
        u8 modes;
    };

    std::vector<Undo> undo;
    std::vector<QueueItem> deferred;
    std::vector<u32> collisions;
    std::vector<u32> new_split_starts;
};

/// Functions that take an address want one inside the code, unless they say otherwise.
struct State {
    State(const GuestModule& module, const std::function<bool()>& keep_running);

    const GuestModule& module;
    const std::function<bool()>& keep_running;
    std::vector<ByteKind> byte_kinds;
    std::vector<u8> byte_modes; // the instruction sets in which some walk decoded the byte
    std::vector<u16> marks;
    FunctionMap functions;
    std::vector<u32> holders;     // for each halfword: how many functions have an instruction there
    size_t held_instructions = 0; // of all functions together, copies included

    std::deque<QueueItem> main_queue;
    std::deque<QueueItem> pointer_queue;    // pointers are the least certain, so they come last
    std::map<u32, std::set<u32>> stop_sets; // by start: where walks from it stop
    std::vector<u32> newly_claimed_words;   // since the gap scan last looked

    bool splitting = false;
    bool following_hints = false;
    bool tentative_trace = false;            // the starts that this walk finds are not firm
    std::optional<TentativeJournal> journal; // present while a tentative start is walked

    bool has(u32 address, Mark mark) const { return marks[offset(address)] & static_cast<u16>(mark); }
    void set(u32 address, Mark mark) { marks[offset(address)] |= static_cast<u16>(mark); }
    void clear(u32 address, Mark mark) { marks[offset(address)] &= ~static_cast<u16>(mark); }

    ByteKind kind_at(u32 address) const { return byte_kinds[offset(address)]; }
    bool is_decoded(Start at) const { return byte_modes[offset(at.address)] & mode_bit(at.thumb); }

    bool is_held(Start at) const { return is_decoded(at) && holders[offset(at.address) / 2] != 0; }
    /// Makes the start of a function an address like any other.
    void forget(u32 start);
    /// Count a function's instructions in and out of `holders`.
    void hold(std::span<const u32> instructions);
    void release(std::span<const u32> instructions);

    /// Whether the address, which may be any, is inside the code and not a function's start yet.
    bool is_new_start(u32 address) const {
        return module.contains(address) && !has(address, Mark::function_start);
    }

    void claim_instruction(Start at, u32 length);
    /// Any range: bytes outside the code and bytes of instructions are left alone.
    void claim_data(u32 address, u32 size);
    void release_data(u32 address, u32 size);
    void undo_claims(const TentativeJournal& rejected);

    void queue_call_target(Start start); // any address
    void queue_start(Start start, StartKind kind);
    void enqueue(const QueueItem& item);
    /// A stop empties the queues.
    std::optional<QueueItem> next_queued();
    bool is_stopped() const { return keep_running && !keep_running(); }

private:
    static u8 mode_bit(bool thumb) { return thumb ? 2 : 1; }
    u32 offset(u32 address) const { return address - module.code_base; }
    void change_byte(u32 address, ByteKind kind, u8 modes);
};

} // namespace recompiler::discovery
