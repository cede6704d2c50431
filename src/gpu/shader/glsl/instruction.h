// The GLSL for one instruction, in the names that head.glsl and blocks.glsl declare.
#pragma once

#include <fmt/format.h>

#include "gpu/shader/program.h"

namespace gpu {

/// A function's body while it is written.
struct GlslBody {
    std::string text;
    /// Spaces in front of each further line.
    size_t indent = 4;
    /// A bit for each input register that the text names, as `v0` to `v15`.
    u16 used_inputs = 0;

    template <class... Args> void line(fmt::format_string<Args...> format, Args&&... args) {
        text.append(indent, ' ');
        fmt::format_to(std::back_inserter(text), format, std::forward<Args>(args)...);
        text += '\n';
    }
};

/// Writes an instruction that only computes. One without an effect adds nothing.
void glsl_instruction_expr(GlslBody& body, const DecodedInstruction& instruction);

/// Writes a call, a branch, a jump, a loop or a break, which sets `pc`. `next` is the index of the
/// instruction after it.
void glsl_flow_instruction(GlslBody& body, const DecodedInstruction& instruction, u32 next);

} // namespace gpu
