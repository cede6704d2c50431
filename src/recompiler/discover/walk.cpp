#include "recompiler/discover/walk.h"

#include <algorithm>

#include "recompiler/discover/computed_jumps.h"
#include "recompiler/discover/plausible.h"

namespace recompiler::discovery {
namespace {

/// While large functions are cut up, a branch over more bytes than this leaves the function.
constexpr u32 max_inner_branch_length = 0x4000;
/// How many cases are read from a jump table when no comparison bounds it.
constexpr u32 default_table_cases = 256;

class Walk {
public:
    Walk(State& run, Start from, KnownCode treatment)
        : state(run), module(run.module), start(from), known_code(treatment) {
        const auto known = state.stop_sets.find(start.address);
        if (known != state.stop_sets.end()) stops = known->second;
    }

    TraceResult run() {
        pending.push_back(start.address);
        while (!pending.empty()) {
            const u32 address = pending.back();
            pending.pop_back();
            block_starts.push_back(address);
            follow(address);
            if (pending.empty()) queue_switch_cases();
        }
        for (const u32 address : visited) state.clear(address, Mark::visited);
        for (const u32 address : in_tables) state.clear(address, Mark::in_table);
        // As addresses in a table, the cases were queued as pointers too. They are even, so they would be
        // tried as ARM code.
        for (const u32 address : cases) state.set(address, Mark::tried_arm);
        return result();
    }

private:
    Start here(u32 address) const { return {address, start.thumb}; }

    void follow(u32 address) {
        while (enter(address)) {
            const ControlClass control = classify_at(module, here(address));
            if (control.kind == ControlKind::Undefined) return;
            state.claim_instruction(here(address), control.length);
            instructions.push_back(address);
            if (is_hopeless()) return pending.clear();
            if (!act(address, control)) return;
            address += control.length;
        }
    }

    // Whether the walk goes on into `address`.
    bool enter(u32 address) {
        if (!module.contains(address) || state.has(address, Mark::visited)) return false;
        state.set(address, Mark::visited);
        visited.push_back(address);
        if (state.kind_at(address) == ByteKind::data || stops.contains(address)) return false;

        // A tentative walk may yet be rejected, so it only notes where it met other code.
        if (state.journal && state.is_decoded(here(address))) {
            state.journal->collisions.push_back(address);
            return false;
        }
        if (address != start.address && state.has(address, Mark::overridden)) return false;
        if (known_code == KnownCode::enter && state.is_held(here(address))) {
            state.set(address, shared_mark(start.thumb));
            return false;
        }
        return true;
    }

    // A table of numbers may go on for megabytes, but its first words in a row already show what it is.
    bool is_hopeless() const {
        return state.journal && !start.thumb && instructions.size() == arm_window &&
               std::is_sorted(instructions.begin(), instructions.end()) &&
               instructions.back() - start.address == 4 * (arm_window - 1) &&
               !looks_like_code(module, start, instructions, false);
    }

    // Does what the instruction asks of a walk, and tells whether the next instruction can be reached.
    bool act(u32 address, const ControlClass& control) {
        const bool conditional = control.condition != condition_always;
        const u32 next = address + control.length;
        switch (control.kind) {
        case ControlKind::Branch:
            if (control.link) return call(here(control.target), next);
            branch(address, control.target);
            return conditional;
        case ControlKind::BranchExchangeImmediate:
            if (start.thumb && byte_table(control.target, next)) return false;
            return call({control.target, !start.thumb}, next);
        case ControlKind::BranchRegister: return control.link ? resume_at(next) : conditional;
        case ControlKind::Supervisor: return resume_at(next);
        case ControlKind::Return: return conditional;
        case ControlKind::PcWrite:
            if (start.thumb && is_thumb_switch(module.halfword(address))) switches.push_back(address);
            return conditional;
        case ControlKind::AddPcTable:
            if (counted_switch(address)) return conditional;
            return !branch_table(next) && unrolled_loop(address) && conditional;
        case ControlKind::LoadPcTable: address_table(address, control.target); return conditional;
        case ControlKind::LoadPcLiteral: literal(control.target, 4); return conditional;
        case ControlKind::LiteralLoad:
            if (module.contains(control.target) && state.kind_at(control.target) != ByteKind::instruction)
                literal(control.target, control.size);
            return true;
        case ControlKind::Plain: return true;
        case ControlKind::Undefined: break;
        }
        return false;
    }

    bool resume_at(u32 next) {
        block_starts.push_back(next);
        return true;
    }

    bool call(Start target, u32 next) {
        state.queue_call_target(target);
        return resume_at(next);
    }

    // Whether the call before `next` is the jump of a `switch`.
    bool byte_table(u32 routine, u32 next) {
        const std::optional<ByteTable> table = byte_table_behind_call(module, routine, next);
        if (!table) return false;
        state.queue_call_target({routine, false});
        state.claim_data(next, table->size);
        pending.insert(pending.end(), table->cases.begin(), table->cases.end());
        return true;
    }

    void branch(u32 from, u32 target) {
        if (!module.contains(target)) return;
        if (is_tail_call(from, target))
            tail_call(target);
        else
            pending.push_back(target);
    }

    bool is_tail_call(u32 from, u32 target) const {
        if (!state.splitting || target == start.address) return false;
        const u32 distance = std::max(from, target) - std::min(from, target);
        return target < start.address || distance > max_inner_branch_length ||
               state.has(target, Mark::split_start);
    }

    void tail_call(u32 target) {
        if (state.journal && !state.has(target, Mark::split_start))
            state.journal->new_split_starts.push_back(target);
        state.set(target, Mark::split_start);
        if (!stops.empty()) state.stop_sets[target].insert(stops.begin(), stops.end());
        state.queue_call_target(here(target));
    }

    // Whether a table of branches begins at `first`.
    bool branch_table(u32 first) {
        u32 address = first;
        for (; module.contains(address, 4); address += 4) {
            const ControlClass entry = classify_arm(module.word(address), address);
            if (entry.kind != ControlKind::Branch || entry.link || entry.condition != condition_always) break;
            pending.push_back(address);
        }
        return address != first;
    }

    // Whether the jump enters an unrolled loop.
    bool unrolled_loop(u32 jump) { return go_on_at(unrolled_loop_entries(state, jump)); }

    // Whether the jump is that of a `switch` with a table of counts.
    bool counted_switch(u32 jump) { return go_on_at(counted_switch_cases(state, jump)); }

    // False when there are no places.
    bool go_on_at(const std::vector<u32>& places) {
        std::copy_if(places.begin(), places.end(), std::back_inserter(pending),
                     [&](u32 address) { return is_new_in_table(address); });
        return !places.empty();
    }

    // Any number of jumps may share a table, which is read once.
    bool is_new_in_table(u32 address) {
        if (state.has(address, Mark::in_table)) return false;
        state.set(address, Mark::in_table);
        in_tables.push_back(address);
        return true;
    }

    // The table's address may be loaded anywhere in the function, so this waits until all else is walked.
    void queue_switch_cases() {
        for (const u32 jump : switches) {
            for (const u32 address : thumb_switch_cases(state, jump, tables))
                if (cases.insert(address).second) pending.push_back(address);
        }
    }

    void address_table(u32 load, u32 index_register) {
        const std::optional<u32> table = address_table_of(module, load);
        if (!table) return;
        const u32 count = table_cases(load, index_register);
        for (u32 k = 0, slot = *table; k < count && holds_address(slot); ++k, slot += 4) {
            const u32 value = module.word(slot);
            if (!module.contains(value & ~1u) || !is_new_in_table(slot)) return;
            state.claim_data(slot, 4);
            if (value % 4 == 0)
                pending.push_back(value);
            else
                queue_pointer(value);
        }
    }

    // A comparison of the index with a number, directly before the load, bounds the table.
    u32 table_cases(u32 load, u32 index_register) const {
        if (!module.contains(load - 4, 4)) return default_table_cases;
        const u32 before = module.word(load - 4);
        const auto last = compared_number(before);
        return last && bits(before, 16, 4) == index_register ? *last + 1 : default_table_cases;
    }

    void literal(u32 address, u32 size) {
        state.claim_data(address, size);
        if (size != 4 || !holds_address(address)) return;
        const u32 value = module.word(address);
        queue_pointer(value);
        if (module.constant_pointers.contains(value)) tables.push_back(value);
    }

    // In a relocatable module only a relocated word can be an address; elsewhere any word may be.
    bool holds_address(u32 slot) const {
        if (!module.contains(slot, 4)) return false;
        const auto& relocated = module.relocated_words;
        return !relocated || std::binary_search(relocated->begin(), relocated->end(), slot);
    }

    void queue_pointer(u32 value) {
        const std::optional<Start> named = start_of_pointer(value);
        if (named && state.is_new_start(named->address)) state.queue_start(*named, StartKind::Pointer);
    }

    TraceResult result() {
        std::sort(instructions.begin(), instructions.end());
        std::sort(block_starts.begin(), block_starts.end());
        std::vector<u32> reached;
        std::set_intersection(instructions.begin(), instructions.end(), block_starts.begin(),
                              block_starts.end(), std::back_inserter(reached));
        instructions.shrink_to_fit();
        return {std::move(instructions), std::move(reached)};
    }

    State& state;
    const GuestModule& module;
    Start start;
    KnownCode known_code;
    std::set<u32> stops;
    std::vector<u32> pending;
    std::vector<u32> visited;
    std::vector<u32> in_tables;
    std::vector<u32> instructions;
    std::vector<u32> block_starts;
    std::vector<u32> switches; // Thumb jumps through a table among the constants
    std::vector<u32> tables;   // the literals that could name such a table
    std::set<u32> cases;
};

} // namespace

TraceResult trace_function(State& state, Start start, KnownCode known_code) {
    return Walk(state, start, known_code).run();
}

ControlClass classify_at(const GuestModule& module, Start at) {
    ControlClass control{.kind = ControlKind::Undefined};
    const bool has_word = module.contains(at.address, 4);
    if (!at.thumb && has_word) control = classify_arm(module.word(at.address), at.address);
    if (at.thumb && module.contains(at.address, 2)) {
        const u16 second = has_word ? module.halfword(at.address + 2) : 0;
        control = classify_thumb(module.halfword(at.address), has_word, second, at.address);
    }
    // The console writes the target later, so it is as unknown as one in a register.
    if (control.kind == ControlKind::Branch && module.is_linked_branch(at.address))
        control.kind = ControlKind::BranchRegister;
    return control;
}

} // namespace recompiler::discovery
