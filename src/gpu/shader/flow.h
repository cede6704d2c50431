// Where a shader run stands: calls, branches and loops. The interpreter, the batch shader and the compiler's
// planner all steer through this, and differ only in how they test a condition.
#pragma once

#include <vector>

#include "gpu/shader/unit.h"

namespace gpu {

/// A run that has not ended after this many instructions is cut off.
inline constexpr u32 max_shader_steps = 65536;

/// The pending end of a call, of one side of a branch, or of a loop's body.
struct FlowEntry {
    u32 end = 0;    ///< the entry acts when the run gets here
    u32 resume = 0; ///< where the run goes on once the entry is finished
    u32 count = 0;  ///< passes of a loop after this one
    i32 step = 0;   ///< added to `aL` after each pass
    u32 body = 0;
    bool is_loop = false;

    auto operator<=>(const FlowEntry&) const = default;
};

struct Flow {
    std::vector<FlowEntry> stack;
    u32 pc = 0;
    u32 steps = 0;
    i32 aL = 0;

    void start(u32 entry_point) {
        stack.clear();
        pc = entry_point;
        steps = 0;
        aL = 0;
    }

    /// Moves on over instructions that only compute.
    void advance(u32 count) {
        pc += count;
        steps += count;
    }
};

/// Finishes every call, branch and loop pass that ends at `pc`. False when the run is over; otherwise `pc` is
/// the next instruction.
bool unwind(Flow&);

/// How many instructions can follow each other from `pc` before `unwind` has anything to do; at least 1.
u32 straight_run_limit(const Flow&);

/// `BreakC`, `CallC`, `IfC` and `JmpC`: those whose course depends on the invocation.
bool tests_flags(PicaOpcode);

/// The tests of these four, for up to 32 invocations at once: one bit each in the flags and in the result.
u32 condition_holds(const DecodedInstruction&, u32 flags_x, u32 flags_y);

/// The test of any other flow instruction; true for those that have none.
bool uniform_condition_holds(const DecodedInstruction&, const ShaderState&);

/// Carries out the flow instruction at `pc`, given the outcome of its test.
void follow(Flow&, const DecodedInstruction&, const ShaderState&, bool holds);

} // namespace gpu
