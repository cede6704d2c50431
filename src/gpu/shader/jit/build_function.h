// Builds a program's blocks along its flow plan. Where the lanes of a group agree about a branch, it is a
// real branch; where they do not, both sides run under lane masks if the plan allows it, or else the group
// bails out.
#pragma once

#include <optional>

#include "gpu/shader/jit/compile.h"
#include "gpu/shader/jit/function.h"

namespace gpu::jit {

/// Nothing when the flow cannot be planned.
std::optional<Function> jit_build_function(const ProgramInfo&, u32 entry_point, CompileMode);

} // namespace gpu::jit
