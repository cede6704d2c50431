// Removes what can reach neither an output nor a branch, and prepares a function's blocks for the choice of
// registers.
#pragma once

#include "gpu/shader/jit/function.h"

namespace gpu::jit {

/// Assignments that a later block needs become `store` nodes, and `inputs` is filled. A `watch` goes wherever
/// a NaN that came from a product could vanish or leave the block: if no watch sees one, the processor's own
/// multiplication has given the shader's results.
void prune(Function&);

} // namespace gpu::jit
