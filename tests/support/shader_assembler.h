// Turns the text of a shader program into its words, for tests and benchmarks. Instructions are parted by new
// lines or semicolons and named as `PicaOpcode` names them; a slip in the text throws.
//
//     Dp4 o0.x c4[a0.y] -v0.wzyx      destination first; a short swizzle repeats its last letter
//     Mova a0.xy v1                   Cmp lt ge c0 r1
//     IfC x&!y else end               IfU b3 else end          tests: x, !y, x|y, x&!y, ...
//     Call first end                  CallC !x first end       Loop i0 end
//     JmpU !b0 target                 BreakC y                 SetEmit 2 primitive reversed
//     end:                            a label stands before the instruction that it names
#pragma once

#include <string_view>
#include <vector>

#include "gpu/shader/unit.h"

struct ShaderCode {
    std::vector<u32> words;
    std::vector<u32> descriptors;
};

ShaderCode assemble_shader(std::string_view text);

/// A prepared unit that holds the program.
gpu::ShaderUnit unit_with_program(const ShaderCode&);
