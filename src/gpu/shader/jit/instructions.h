// Turns arithmetic instructions into operations on four lanes, whose results have the same bits as the
// interpreter's.
#pragma once

#include "gpu/shader/jit/block_builder.h"
#include "gpu/shader/jit/compile.h"

namespace gpu::jit {

/// Adds nothing for a flow instruction or an unknown one.
void jit_emit_instruction(BlockBuilder&, const DecodedInstruction&, CompileMode);

} // namespace gpu::jit
