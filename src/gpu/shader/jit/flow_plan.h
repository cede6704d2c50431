// Turns a program's flow into a finite graph. A state is an address together with all calls, branches and
// loops that are open there, so every call site gets its own copy of what it calls and the code needs no
// stack.
#pragma once

#include <optional>
#include <variant>
#include <vector>

#include "gpu/shader/program.h"

namespace gpu::jit {

inline constexpr u32 max_flow_frames = 16;
inline constexpr u32 max_flow_states = 16385;
inline constexpr u32 max_masked_instructions = 16384;

using StateNumber = u32;

struct InstructionRange {
    u32 start = 0, end = 0;
};

/// What happens in a state.
namespace plan {

struct Finish {};

/// Calls or branches end here, and the run goes on in `next`.
struct Redirect {
    StateNumber next;
};

struct LoopEnd {
    u32 uniform, depth;
    StateNumber again, exit;
};

/// An instruction that leads one way only. `depth` counts the frames that are open before it.
struct Step {
    u32 pc, depth;
    StateNumber next;
};

struct UniformBranch {
    u32 pc;
    StateNumber taken, not_taken;
};

// What happens to a group whose lanes disagree about a branch.

/// The group bails out.
struct MustAgree {};

/// Lanes whose condition holds run `first`, and the others `second`.
struct MaskedPair {
    InstructionRange first, second;
    StateNumber next;
};

/// Lanes that do not jump run the range, and the others join them at `target`.
struct MaskedSkip {
    InstructionRange range;
    u32 target;
    StateNumber next;
};

using Form = std::variant<MustAgree, MaskedPair, MaskedSkip>;

struct LaneBranch {
    u32 pc;
    StateNumber taken, not_taken;
    Form form;
};

} // namespace plan

using StatePlan = std::variant<plan::Finish, plan::Redirect, plan::LoopEnd, plan::Step, plan::UniformBranch,
                               plan::LaneBranch>;

/// How the program gets from state to state. The lists are indexed by state; the program starts in state 0.
struct FlowPlan {
    std::vector<StatePlan> plans;
    std::vector<u32> in_degree;    ///< the start counts as an edge
    std::vector<u8> branch_target; ///< whether it is one of several states that another one leads to

    /// All states, each before its successors unless a loop leads back to them.
    std::vector<StateNumber> order;
};

/// Nothing for a program with too many frames or states.
std::optional<FlowPlan> jit_plan_flow(const ProgramInfo&, u32 entry_point);

} // namespace gpu::jit
