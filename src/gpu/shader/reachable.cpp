/*
 * Walks a program's flow from an entry point, goes both ways at each condition, and collects the
 * straight runs it passes through. The places where runs must begin are marked first; then `Walk`
 * takes states, each a position with its stack of open blocks, from a work list until none is
 * left. A state is followed only once, so backward jumps and loops come to an end.
 * `find_reachable_runs` walks twice to get longer runs, while `find_reachable_instructions` walks
 * once with a lower limit and falls back to the whole program.
 */
#include "gpu/shader/reachable.h"

#include <algorithm>
#include <bitset>
#include <numeric>
#include <set>
#include <vector>

namespace gpu {

namespace {

using enum PicaOpcode;

// Counts pairs of position and stack, so an instruction that is called from several places counts
// several times.
constexpr size_t max_flow_states = 65536;
/// For `find_reachable_instructions`, which a draw has to wait for.
constexpr size_t max_flow_states_at_once = 4096;

using RunStarts = std::bitset<program_word_count>;

bool branches(PicaOpcode opcode) {
    return is_flow(opcode) && opcode != Nop && opcode != End && opcode != Emit && opcode != SetEmit;
}

/// Marks where the instruction at `at` may lead, and where the blocks end that it opens.
void add_run_starts(RunStarts& starts, const ProgramInfo& program, u32 at) {
    const DecodedInstruction& instruction = program.instructions[at];
    // A target plus a length can pass the last word, as 4095 + 255 does, and is then left out.
    const auto add = [&](std::initializer_list<u32> indices) {
        for (const u32 index : indices)
            if (index < program_word_count) starts.set(index);
    };
    const u32 next = at + 1, target = instruction.target();
    switch (instruction.opcode) {
    case Break:
    case BreakC:
    case End: return add({next});
    case Call:
    case CallC:
    case CallU:
    case IfU:
    // The end of a block has to start a run, since `Walk` closes a block only when a state stands
    // exactly on its end.
    case IfC: return add({next, target, target + instruction.length()});
    // `target` is the last instruction of the loop's body, so the block ends one after it.
    case Loop: return add({next, target + 1});
    case JmpC:
    case JmpU: return add({next, target});
    default: return;
    }
}

ReachableRun run_at(const ProgramInfo& program, const RunStarts& starts, u32 start) {
    for (u32 at = start;; ++at) {
        // The range test comes first because nothing may be read at 4096. `start` is usually
        // marked itself and must not end its own run.
        if (at == program_word_count || (at != start && starts[at]))
            return {start, at, RunEnding::falls_through};
        const PicaOpcode opcode = program.instructions[at].opcode;
        if (opcode == End) return {start, at, RunEnding::stops};
        if (branches(opcode)) return {start, at, RunEnding::branches};
    }
}

/// A block together with the stack below it. Equal stacks are one object, so a pointer stands for a stack;
/// the empty one is null.
struct BlockFrame {
    u32 start = 0, end = 0, resume = 0;
    bool is_loop = false;
    u32 depth = 0;
    const BlockFrame* below = nullptr;

    auto operator<=>(const BlockFrame&) const = default;
};

struct WalkState {
    u32 pc = 0;
    const BlockFrame* top = nullptr;

    auto operator<=>(const WalkState&) const = default;
};

class Walk {
public:
    // Keeps references, so the program and the starts must outlive the walk.
    Walk(const ProgramInfo& walked, const RunStarts& run_starts, size_t state_limit = max_flow_states)
        : program(walked), starts(run_starts), max_states(state_limit) {}

    /// Whether a block was left out because the stack was full.
    bool too_deep = false;

    // Good for one call only: the runs are moved out, and `seen` stays filled.
    base::Result<ReachableRuns> from(u32 entry_point) {
        for (work = {{entry_point}}; !work.empty();) {
            const WalkState state = work.back();
            work.pop_back();
            // Tested before the range, so that a block which ends at 4096, just past the last
            // word, still closes.
            if (state.top && state.pc == state.top->end) {
                close_block(state);
            } else if (state.pc < program_word_count && seen.insert(state).second) {
                if (seen.size() > max_states)
                    return base::fail("its flow goes more than {} ways", max_states);
                follow_run(state);
            }
        }
        return std::move(runs);
    }

private:
    void close_block(WalkState state) {
        const BlockFrame& block = *state.top;
        // A loop may repeat or end. An empty one, at 10 with target 10, starts and ends at 11;
        // going back would close it again at once, forever, because closing a block does not pass
        // through `seen`.
        if (block.is_loop && block.start != block.end) work.push_back({block.start, state.top});
        work.push_back({block.resume, block.below});
    }

    void follow_run(WalkState state) {
        const auto [entry, is_new] = runs.try_emplace(state.pc);
        ReachableRun& run = entry->second;
        // A run depends only on its start, so states with other stacks reuse it.
        if (is_new) run = run_at(program, starts, state.pc);
        if (run.ending == RunEnding::falls_through) work.push_back({run.end, state.top});
        if (run.ending == RunEnding::branches) follow_branch(run.end, state.top);
    }

    void follow_branch(u32 at, const BlockFrame* top) {
        const DecodedInstruction& instruction = program.instructions[at];
        const u32 next = at + 1, target = instruction.target(), target_end = target + instruction.length();
        const WalkState onwards{next, top};
        switch (instruction.opcode) {
        case BreakC: work.push_back(onwards); [[fallthrough]];
        case Break: return leave_loop(onwards);
        case CallC:
        case CallU: work.push_back(onwards); [[fallthrough]];
        case Call: return enter(top, {target, target_end, next});
        case IfU:
        case IfC:
            // An `IfU` at 10 with target 14 and length 3 has 11 to 13 on one side and 14 to 16 on
            // the other; both go on at 17. A target before `next` makes the first side empty,
            // since the walk would otherwise start behind the block's end.
            enter(top, {next, std::max(next, target), target_end});
            return enter(top, {target, target_end, target_end});
        case Loop: return enter(top, {next, target + 1, target + 1, true});
        default: work.insert(work.end(), {onwards, {target, top}});
        }
    }

    void enter(const BlockFrame* top, BlockFrame block) {
        block.depth = top ? top->depth + 1 : 1;
        block.below = top;
        const bool full = block.depth > max_glsl_blocks;
        too_deep |= full;
        // A set does not move its elements, so the pointer stays valid, and an equal frame gives
        // the one already stored. With a full stack the block is entered without a frame, and its
        // end goes unnoticed.
        work.push_back({block.start, full ? top : &*stacks.insert(block).first});
    }

    void leave_loop(WalkState state) {
        const BlockFrame* loop = state.top;
        while (loop && !loop->is_loop) loop = loop->below;
        // The blocks opened inside the loop are dropped along with it. If no loop is open, the
        // walk goes on after the break with an empty stack.
        work.push_back(loop ? WalkState{loop->resume, loop->below} : WalkState{state.pc});
    }

    const ProgramInfo& program;
    const RunStarts& starts;
    const size_t max_states;
    std::set<BlockFrame> stacks;
    std::set<WalkState> seen;
    std::vector<WalkState> work;
    ReachableRuns runs;
};

/// Includes the starts in code that cannot be reached.
RunStarts all_run_starts(const ProgramInfo& program, u32 entry_point) {
    RunStarts starts;
    starts.set(entry_point);
    for (u32 at = 0; at < program_word_count; ++at) add_run_starts(starts, program, at);
    return starts;
}

} // namespace

base::Result<ReachableRuns> find_reachable_runs(const ProgramInfo& program, u32 entry_point) {
    // Must come before `all_run_starts`, because `set` throws for an index outside the bitset.
    if (entry_point >= program_word_count) return ReachableRuns{};
    const auto short_runs = Walk(program, all_run_starts(program, entry_point)).from(entry_point);
    TRY(short_runs);

    // Only the first walk can tell which branches are reached, so its runs supply the cuts for the
    // second.
    RunStarts needed_starts;
    needed_starts.set(entry_point);
    for (const auto& [start, run] : *short_runs)
        if (run.ending == RunEnding::branches) add_run_starts(needed_starts, program, run.end);
    return Walk(program, needed_starts).from(entry_point);
}

std::vector<u32> find_reachable_instructions(const ProgramInfo& program, u32 entry_point) {
    const RunStarts starts = all_run_starts(program, entry_point);
    Walk walk(program, starts, max_flow_states_at_once);
    const auto runs = walk.from(entry_point);
    std::vector<u32> reached;
    // An unfinished or too deep walk may have missed instructions, so its runs are not used.
    if (!runs || walk.too_deep) {
        reached.resize(program_word_count);
        std::iota(reached.begin(), reached.end(), 0);
        return reached;
    }
    // Each start cuts the run before it, so runs do not overlap, and the map sorts them: the
    // result rises without duplicates.
    for (const auto& [start, run] : *runs)
        for (u32 count = 0; count < run.instruction_count(); ++count) reached.push_back(start + count);
    return reached;
}

} // namespace gpu
