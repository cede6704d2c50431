// Where two jumps that compilers write go, although their instruction names no table. Private to discovery.
#pragma once

#include <span>
#include <vector>

#include "recompiler/discover/state.h"

namespace recompiler::discovery {

/// For an ADD PC that enters an unrolled loop, as libgcc's divisions do: the plain instructions behind it, or
/// every third if the index has just been tripled. None when those do not look like code.
std::vector<u32> unrolled_loop_entries(const State& state, u32 jump);

/// Whether the Thumb instruction is a MOV PC, Rm, with which gcc ends a `switch`.
bool is_thumb_switch(u16 instruction);

/// The cases of that `switch`. Its table lies among the constants, and one of the function's `literals` names
/// it. Asked again after more of the function has been walked, it may find more.
std::vector<u32> thumb_switch_cases(const State& state, u32 jump, std::span<const u32> literals);

} // namespace recompiler::discovery
