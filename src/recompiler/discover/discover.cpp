#include "recompiler/discover/discover.h"

#include <algorithm>
#include <utility>

#include "recompiler/discover/plausible.h"
#include "recompiler/discover/state.h"
#include "recompiler/discover/walk.h"

namespace recompiler {
namespace {

using namespace discovery;

/// A C compiler needs minutes for a function with more instructions.
constexpr size_t max_function_size = 10'000;
constexpr int split_passes = 4;
/// Walks stop copying each other's code when all functions together hold this many instructions for each byte
/// of the module: eight times its ARM code, or four times its Thumb code.
constexpr size_t max_instructions_per_byte = 2;

void store_function(State& state, const QueueItem& item, TraceResult trace) {
    const u32 address = item.start.address;
    state.hold(trace.instructions);
    state.functions[address] = {std::move(trace.instructions), std::move(trace.block_starts),
                                item.start.thumb, item.kind};
    state.set(address, Mark::function_start);
    if (!item.firm) state.set(address, Mark::speculative);
}

KnownCode treatment_of_known_code(const State& state, Start start) {
    // An override calls its original by name, so the original needs a function of its own.
    if (state.has(start.address, Mark::overridden)) return KnownCode::copy;
    const bool copied_enough = state.held_instructions > max_instructions_per_byte * state.module.code.size();
    return state.following_hints || copied_enough ? KnownCode::enter : KnownCode::copy;
}

TraceResult trace(State& state, Start start, bool speculative) {
    state.tentative_trace = speculative;
    TraceResult result = trace_function(state, start, treatment_of_known_code(state, start));
    state.tentative_trace = false;
    return result;
}

void accept(State& state, Start start, const TentativeJournal& journal) {
    for (const QueueItem& item : journal.deferred) state.enqueue(item);
    for (const u32 address : journal.collisions) {
        state.stop_sets[start.address].insert(address);
        state.set(address, shared_mark(start.thumb));
    }
}

void reject(State& state, Start start, const TentativeJournal& journal) {
    state.undo_claims(journal);
    for (const u32 address : journal.new_split_starts) state.clear(address, Mark::split_start);
    state.set(start.address, tried_mark(start.thumb));
}

void trace_tentatively(State& state, const QueueItem& item) {
    const Start start = item.start;
    const bool claimed = state.is_decoded(start);
    if (claimed) state.set(start.address, shared_mark(start.thumb));
    if (claimed || state.kind_at(start.address) == ByteKind::data)
        state.set(start.address, tried_mark(start.thumb));
    if (state.has(start.address, tried_mark(start.thumb))) return;

    state.journal.emplace();
    TraceResult result = trace(state, start, true);
    const TentativeJournal journal = *std::exchange(state.journal, std::nullopt);

    if (!looks_like_code(state.module, start, result.instructions, !journal.collisions.empty()))
        return reject(state, start, journal);
    accept(state, start, journal);
    store_function(state, item, std::move(result));
}

/// A call shows for certain that code begins at `start`. Whatever loads this word as a literal was no code
/// but data that looks like it.
void win_back_from_literals(State& state, u32 start) {
    const u32 word = start & ~3u;
    const auto& relocated = state.module.relocated_words;
    if (!relocated || !std::binary_search(relocated->begin(), relocated->end(), word))
        state.release_data(word, 4);
}

void trace_pending(State& state) {
    while (const std::optional<QueueItem> item = state.next_queued()) {
        const u32 address = item->start.address;
        if (state.has(address, Mark::function_start)) continue;
        if (item->firm) win_back_from_literals(state, address);
        if (item->firm || state.has(address, Mark::split_start))
            store_function(state, *item, trace(state, item->start, !item->firm));
        else
            trace_tentatively(state, *item);
    }
}

/// A start that was left to another function has no code of its own. If splitting has cut its code out of
/// that function, nobody runs it, so it is traced like a new one.
void retrace_lost_starts(State& state) {
    std::vector<QueueItem> lost;
    for (const auto& [address, function] : state.functions) {
        const Start start{address, function.thumb};
        if (!state.is_held(start))
            lost.push_back({start, function.kind, !state.has(address, Mark::speculative)});
    }
    for (const QueueItem& item : lost) {
        state.forget(item.start.address);
        state.enqueue(item);
    }
    trace_pending(state);
}

void trace_seeds(State& state, bool hints) {
    state.following_hints = hints;
    for (const Seed& seed : state.module.seeds) {
        const std::optional<Start> start = start_of_pointer(seed.value);
        if ((seed.kind == StartKind::Hint) != hints || !start || !state.module.contains(start->address))
            continue;
        // Code has really run where a hint points. An earlier guess that found none there, or took it for the
        // other instruction set, gives way.
        if (hints && state.has(start->address, Mark::function_start) && !state.is_held(*start))
            state.forget(start->address);
        if (!state.is_new_start(start->address)) continue;
        if (seed.kind == StartKind::Override) state.set(start->address, Mark::overridden);
        state.queue_start(*start, seed.kind);
    }
    trace_pending(state);
    state.following_hints = false;
}

bool is_unclaimed_word(const State& state, u32 address) {
    if (!state.module.contains(address, 4)) return false;
    for (u32 i = 0; i < 4; ++i)
        if (state.kind_at(address + i) != ByteKind::unclaimed) return false;
    return true;
}

/// Queues an unclaimed word that could open an ARM function: a push, or any instruction without a
/// condition where something else has just ended.
void propose_gap(State& state, u32 address) {
    if (!is_unclaimed_word(state, address)) return;
    if (state.has(address, Mark::function_start) || state.has(address, Mark::tried_arm)) return;

    const u32 word = state.module.word(address);
    const bool pushes = (word & 0xFFFF0000) == 0xE92D0000 && (word & 0xFFFF) != 0;
    const bool after_claimed = !is_unclaimed_word(state, address - 4);
    if (pushes || (after_claimed && word >> 28 == condition_always))
        state.enqueue({{address, false}, StartKind::Gap, false});
}

/// Claims only grow and no candidate is tried twice, so after the first pass only a word behind a
/// newly claimed one can be a candidate. A row of small functions needs a pass for each of them;
/// looking at all the code every time would be quadratic.
void scan_gaps(State& state) {
    const GuestModule& module = state.module;
    for (u32 offset = -module.code_base % 4; offset < module.code.size(); offset += 4)
        propose_gap(state, module.code_base + offset);

    while (!state.main_queue.empty()) {
        std::vector<u32>& claimed = state.newly_claimed_words;
        claimed.clear();
        trace_pending(state);
        std::sort(claimed.begin(), claimed.end());
        claimed.erase(std::unique(claimed.begin(), claimed.end()), claimed.end());
        for (const u32 word : claimed) propose_gap(state, word + 4);
    }
}

std::vector<Start> large_functions(const State& state) {
    std::vector<Start> large;
    for (const auto& [address, function] : state.functions)
        if (function.instructions.size() > max_function_size) large.push_back({address, function.thumb});
    return large;
}

void begin_splitting(State& state) {
    state.splitting = true;
    for (u32 offset = 0; offset < state.module.code.size(); ++offset) {
        const u32 address = state.module.code_base + offset;
        const bool shared = state.has(address, Mark::shared_arm) || state.has(address, Mark::shared_thumb);
        if (shared || state.has(address, Mark::function_start)) state.set(address, Mark::split_start);
    }
}

/// A walk keeps everything that plain branches reach, so a chain of tail calls becomes one giant.
/// Walking it again with far branches taken for calls cuts it into its functions.
void split_large_functions(State& state) {
    std::vector<Start> large = large_functions(state);
    if (large.empty()) return;

    begin_splitting(state);
    for (int pass = 0; pass < split_passes; ++pass) {
        for (const Start start : large) {
            if (state.is_stopped()) return;
            DiscoveredFunction& function = state.functions[start.address];
            state.release(function.instructions);
            TraceResult result = trace(state, start, state.has(start.address, Mark::speculative));
            state.hold(result.instructions);
            function.instructions = std::move(result.instructions);
            function.entries = std::move(result.block_starts);
        }
        trace_pending(state);

        const std::vector<Start> before = std::exchange(large, large_functions(state));
        if (large.empty() || large == before) break;
    }
}

void add_shared_entries(State& state) {
    for (auto& [start, function] : state.functions) {
        std::vector<u32> entries;
        auto known = function.entries.begin();
        for (const u32 address : function.instructions) {
            const bool is_entry = known != function.entries.end() && *known == address;
            if (is_entry) ++known;
            if (is_entry || state.has(address, shared_mark(function.thumb))) entries.push_back(address);
        }
        function.entries = std::move(entries);
    }
}

} // namespace

bool has_entry(const FunctionMap& functions, u32 address) {
    return std::any_of(functions.begin(), functions.end(), [&](const auto& pair) {
        const DiscoveredFunction& function = pair.second;
        return function.thumb == bit(address, 0) &&
               std::binary_search(function.entries.begin(), function.entries.end(), address & ~1u);
    });
}

DiscoveryResult discover_functions(const GuestModule& module, const std::function<bool()>& keep_running) {
    State state(module, keep_running);
    if (module.relocated_words)
        for (const u32 address : *module.relocated_words) state.claim_data(address, 4);

    trace_seeds(state, false);
    // Hints come late, so that they add only what is missing; but before the guesses of the gap scan.
    trace_seeds(state, true);
    scan_gaps(state);
    split_large_functions(state);
    retrace_lost_starts(state);
    add_shared_entries(state);
    return {std::move(state.byte_kinds), std::move(state.functions)};
}

} // namespace recompiler
