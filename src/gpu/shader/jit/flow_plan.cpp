/*
 * Explores the program from its entry point and gives a number to each distinct pair of address
 * and open frames. The planner takes a state off a worklist, decides what happens there and
 * interns the states it leads to, which puts new ones on the worklist. Once the list is empty, the
 * states are put in order. A branch on lane flags can also get a masked form, through which lanes
 * that disagree stay in one group, as long as the code is plain enough and the budget for the
 * whole plan lasts.
 */
#include "gpu/shader/jit/flow_plan.h"

#include <algorithm>
#include <map>

#include "gpu/shader/flow.h"

namespace gpu::jit {

namespace {

using enum PicaOpcode;

// Bounds the recursion into nested ifs: eight levels below the top of a region are accepted, a
// ninth is not.
constexpr u32 max_region_depth = 8;

// Ordered, so that it can be the key of the map that numbers the states. Two visits to one address
// are the same state only if all their open frames are equal too.
struct FlowState {
    u32 pc = 0;
    std::vector<FlowEntry> frames;

    auto operator<=>(const FlowState&) const = default;
};

/// The state after the flow instruction, by the interpreter's own rules. Counts are only known at run time,
/// so a loop's `count` holds the number of its uniform instead.
FlowState flow_step(const DecodedInstruction& instruction, const FlowState& state, bool taken) {
    // Uniform i holds i, so a loop on uniform 2 opens a frame whose count is 2.
    static const ShaderState numbered_uniforms{.int_uniforms = {0, 1, 2, 3}};
    Flow flow{.stack = state.frames, .pc = state.pc};
    follow(flow, instruction, numbered_uniforms, taken);
    return {flow.pc, std::move(flow.stack)};
}

bool is_if(PicaOpcode opcode) {
    return opcode == IfU || opcode == IfC;
}

bool is_jump(PicaOpcode opcode) {
    return opcode == JmpU || opcode == JmpC;
}

/// Whether the range can run under lane masks: it only computes, branches within itself and jumps forwards,
/// and neither its jumps nor `targets` lead into the middle of a branch.
bool is_predicable_region(const ProgramInfo& program, InstructionRange range, u32 depth = 0,
                          std::vector<u32> targets = {}) {
    if (depth > max_region_depth || range.end > program_word_count) return false;
    for (u32 pc = range.start; pc < range.end;) {
        // A target is settled once the walk arrives at it. The walk steps over the branches of an
        // if: with one at 10, target 14 and length 2, it goes from 10 to 16, so an earlier jump to
        // 12 stays unsettled and the range is refused.
        std::erase(targets, pc);
        const DecodedInstruction& instruction = program.instructions[pc++];
        const u32 target = instruction.target();
        if (is_if(instruction.opcode)) {
            const u32 end = target + instruction.length();
            // The branches are checked with no targets handed down, so a jump that leaves its own
            // branch fails there.
            if (target < pc || end > range.end || !is_predicable_region(program, {pc, target}, depth + 1) ||
                !is_predicable_region(program, {target, end}, depth + 1))
                return false;
            pc = end;
        } else if (is_jump(instruction.opcode)) {
            if (target < pc || target > range.end) return false;
            targets.push_back(target);
        } else if (is_flow(instruction.opcode) && instruction.opcode != Nop) {
            return false;
        }
    }
    std::erase(targets, range.end);
    return targets.empty();
}

/// Where the region ends that a forward jump skips: at its target, or further on if a branch or jump in the
/// region leads there.
u32 end_of_skipped_region(const ProgramInfo& program, u32 jump) {
    // The end can move while the walk goes on. For a jump from 10 to 14 with another from 12 to 20
    // inside, it becomes 20, and the walk continues up to there. It may pass the end of the
    // program, which `is_predicable_region` then refuses.
    u32 end = program.instructions[jump].target();
    for (u32 pc = jump + 1; pc < std::min(end, program_word_count);) {
        const DecodedInstruction& instruction = program.instructions[pc++];
        if (is_jump(instruction.opcode)) end = std::max(end, instruction.target());
        if (is_if(instruction.opcode)) pc = std::max(pc, instruction.target() + instruction.length());
        end = std::max(end, pc);
    }
    return end;
}

std::vector<StateNumber> successors(const StatePlan& state) {
    using List = std::vector<StateNumber>;
    return std::visit(overloaded{
                          [](const plan::Finish&) { return List{}; },
                          [](const plan::LoopEnd& end) {
                              return List{end.again, end.exit};
                          },
                          [](const plan::UniformBranch& branch) {
                              return List{branch.taken, branch.not_taken};
                          },
                          [](const plan::LaneBranch& branch) {
                              List all{branch.taken, branch.not_taken};
                              std::visit(overloaded{[](plan::MustAgree) {},
                                                    [&](const auto& masked) { all.push_back(masked.next); }},
                                         branch.form);
                              return all;
                          },
                          [](const auto& onwards) { return List{onwards.next}; },
                      },
                      state);
}

// Depth first, with the path kept in a vector so that long programs need no deep recursion. If 0
// leads to 1 and 2, and both lead to 3, states are finished as 3, 1, 2, 0 and the order is 0, 2,
// 1, 3.
std::vector<StateNumber> reverse_post_order(const std::vector<StatePlan>& plans) {
    std::vector<StateNumber> order, path{0};
    std::vector<bool> reached(plans.size());
    reached[0] = true;
    while (!path.empty()) {
        const auto next = successors(plans[path.back()]);
        if (const auto fresh = std::ranges::find_if(next, [&](StateNumber state) { return !reached[state]; });
            fresh != next.end()) {
            reached[*fresh] = true;
            path.push_back(*fresh);
        } else {
            order.push_back(path.back());
            path.pop_back();
        }
    }
    std::ranges::reverse(order);
    return order;
}

class Planner {
public:
    explicit Planner(const ProgramInfo& planned) : program(planned) {}

    std::optional<FlowPlan> from(u32 entry_point) {
        intern_flow_state({entry_point}, false);
        while (!worklist.empty()) {
            // References and iterators into a map survive insertion, so `state` stays valid while
            // planning it interns others.
            const auto& [state, number] = *worklist.back();
            worklist.pop_back();
            // This also ends the search for a program that calls itself, since its frames would
            // grow without end.
            if (state.frames.size() > max_flow_frames || numbers.size() > max_flow_states)
                return std::nullopt;
            const StatePlan planned = plan_state(state);
            flow.plans[number] = planned;
        }
        flow.order = reverse_post_order(flow.plans);
        return std::move(flow);
    }

private:
    using Numbers = std::map<FlowState, StateNumber>;

    StateNumber intern_flow_state(FlowState state, bool by_branch) {
        // The number is the map's size before the insertion, so numbers are dense and match the
        // indexes of the lists extended below.
        const auto [entry, is_new] = numbers.try_emplace(std::move(state), numbers.size());
        if (is_new) {
            flow.plans.emplace_back();
            flow.in_degree.push_back(0);
            flow.branch_target.push_back(0);
            worklist.push_back(entry);
        }
        // Counts edges, not states: a branch whose two ways reach the same state adds two.
        ++flow.in_degree[entry->second];
        flow.branch_target[entry->second] |= by_branch;
        return entry->second;
    }

    StatePlan plan_state(const FlowState& state) {
        // Comes before the check of the address, so that a frame ending right at the end of the
        // program is still closed.
        if (!state.frames.empty() && state.frames.back().end == state.pc) return close_frames(state);
        if (state.pc >= program_word_count) return plan::Finish{};

        const DecodedInstruction& instruction = program.instructions[state.pc];
        const PicaOpcode opcode = instruction.opcode;
        const auto after = [&](bool taken, bool by_branch) {
            return intern_flow_state(flow_step(instruction, state, taken), by_branch);
        };
        if (opcode == End) return plan::Finish{};
        if (opcode == CallU || opcode == IfU || opcode == JmpU)
            return plan::UniformBranch{state.pc, after(true, true), after(false, true)};
        if (tests_flags(opcode))
            return plan::LaneBranch{state.pc, after(true, true), after(false, true), choose_form(state)};
        return plan::Step{state.pc, static_cast<u32>(state.frames.size()), after(true, false)};
    }

    StatePlan close_frames(FlowState state) {
        while (!state.frames.empty() && state.frames.back().end == state.pc) {
            const FlowEntry frame = state.frames.back();
            // Interned before the frame is popped, because another pass runs with the loop still
            // open.
            const StateNumber again =
                frame.is_loop ? intern_flow_state({frame.body, state.frames}, false) : 0;
            state.frames.pop_back();
            state.pc = frame.resume;
            // Closing stops at the first loop, as its count is known only at run time. Frames
            // further out that end at the exit are closed when that state is planned. The depth,
            // taken after the pop, equals that of the `Step` that opened the loop.
            if (frame.is_loop)
                return plan::LoopEnd{frame.count, static_cast<u32>(state.frames.size()), again,
                                     intern_flow_state(state, true)};
        }
        return plan::Redirect{intern_flow_state(state, false)};
    }

    plan::Form choose_form(const FlowState& state) {
        const DecodedInstruction& instruction = program.instructions[state.pc];
        const u32 next = state.pc + 1, target = instruction.target();
        const InstructionRange named{target, target + instruction.length()};
        // An `IfC` at 20 with target 25 and length 3 gives the ranges 21 to 25 and 25 to 28 and
        // resumes at 28. A `CallC` at 20 pairs the called range with an empty one and resumes at
        // 21. A backward jump skips nothing, so its lanes must agree.
        switch (instruction.opcode) {
        case IfC: return masked_pair(state, {next, std::max(next, target)}, named, named.end);
        case CallC: return masked_pair(state, named, {next, next}, next);
        case JmpC: return target >= next ? masked_skip(state, target) : plan::MustAgree{};
        default: return plan::MustAgree{};
        }
    }

    plan::Form masked_pair(const FlowState& state, InstructionRange first, InstructionRange second,
                           u32 resume) {
        // `afford` comes last because it spends the budget even when it refuses; a region that
        // cannot be masked costs nothing.
        if (!is_predicable_region(program, first) || !is_predicable_region(program, second) ||
            !afford(first.end - first.start + second.end - second.start))
            return plan::MustAgree{};
        return plan::MaskedPair{first, second, intern_flow_state({resume, state.frames}, false)};
    }

    plan::Form masked_skip(const FlowState& state, u32 target) {
        const InstructionRange range{state.pc + 1, end_of_skipped_region(program, state.pc)};
        // The innermost frame must not end inside the range, as masked code closes no frames. With
        // a range from 11 to 14, an end at 12 is refused, but one at 14 is closed by the next
        // state. Zero stands for no frame and lies below every range here.
        const u32 frame_end = state.frames.empty() ? 0 : state.frames.back().end;
        if ((frame_end >= range.start && frame_end < range.end) ||
            !is_predicable_region(program, range, 0, {target}) || !afford(range.end - range.start))
            return plan::MustAgree{};
        return plan::MaskedSkip{range, target, intern_flow_state({range.end, state.frames}, false)};
    }

    /// Whether so many more instructions may run under lane masks. Refused ones count too, so after one
    /// refusal nothing more is masked.
    bool afford(u32 instructions) { return (masked_instructions += instructions) <= max_masked_instructions; }

    const ProgramInfo& program;
    Numbers numbers;
    std::vector<Numbers::const_iterator> worklist;
    u32 masked_instructions = 0;
    FlowPlan flow;
};

} // namespace

std::optional<FlowPlan> jit_plan_flow(const ProgramInfo& program, u32 entry_point) {
    return Planner(program).from(entry_point);
}

} // namespace gpu::jit
