// Writes a vertex program as a GLSL 4.50 vertex shader for Vulkan. Pure: any thread may call it.
//
//     reachable.h     which runs of instructions can be reached, whatever the conditions
//     instruction.h   the text of one instruction
//     head.glsl       the shader's interface and its helper functions
//     blocks.glsl     the stack of calls, branches and loops
//     placement.glsl  snaps the position as the software rasterizer does
//
// The shader differs from the interpreter in two ways: its stack holds 16 blocks, and `Ex2`, `Lg2`, `Rcp`,
// `Rsq`, `Flr` and `LitP` have the precision and the NaNs of the computer's GPU.
#pragma once

#include "base/result.h"
#include "gpu/shader/program.h"
#include "gpu/vertex/output_map.h"

namespace gpu {

/// The text, or why the program is too large to translate.
base::Result<std::string> translate_to_glsl(const ProgramInfo& program, u32 entry_point,
                                            const OutputMapTable& semantics);

} // namespace gpu
