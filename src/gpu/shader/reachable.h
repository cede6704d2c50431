// Finds what a run of a program can reach when every condition goes both ways: its instructions, or the
// straight runs that they make. Pure.
#pragma once

#include <map>
#include <vector>

#include "base/result.h"
#include "gpu/shader/program.h"

namespace gpu {

/// How many calls, branches and loops can be open at once. A push onto a full stack is dropped, both here and
/// in the shader.
inline constexpr u32 max_glsl_blocks = 16;

enum class RunEnding : u8 {
    falls_through, ///< into another run, or off the program's last word
    stops,         ///< at `End`
    branches,      ///< at a call, a branch, a jump, a loop or a break
};

/// The instructions from `start` up to `end` only compute; the one at `end` belongs to the run unless that
/// falls through.
struct ReachableRun {
    u32 start = 0, end = 0;
    RunEnding ending{};

    u32 instruction_count() const { return end - start + (ending != RunEnding::falls_through); }
};

/// The runs by their starts.
using ReachableRuns = std::map<u32, ReachableRun>;

/// Code that cannot be reached splits no run. Fails if the flow can go too many ways to follow them all.
base::Result<ReachableRuns> find_reachable_runs(const ProgramInfo& program, u32 entry_point);

/// In rising order. Gives all instructions if the flow can go too many ways to find out quickly, or calls too
/// deep.
std::vector<u32> find_reachable_instructions(const ProgramInfo& program, u32 entry_point);

} // namespace gpu
