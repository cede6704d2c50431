// Finds where computed jumps lead, as compilers write them, although no instruction names their table.
// Private to discovery.
#pragma once

#include <span>
#include <vector>

#include "recompiler/discover/state.h"

namespace recompiler::discovery {

/// Where the table of an LDR PC, [Rn, Rm, LSL #2] begins. clang, and so Rust too, writes an ADR Rn before it.
std::optional<u32> address_table_of(const GuestModule& module, u32 load);

/// For an ADD PC that enters an unrolled loop, as libgcc's divisions do: the plain instructions behind it, or
/// every third if the index has just been tripled. None when those do not look like code.
std::vector<u32> unrolled_loop_entries(const State& state, u32 jump);

/// The cases of a `switch` that ends in ADD PC, as gcc writes it since its 13th version: a table of bytes or
/// halfwords among the constants tells how many instructions to skip. None for any other ADD PC.
std::vector<u32> counted_switch_cases(const State& state, u32 jump);

/// The number with which the ARM instruction compares a register, if it does.
std::optional<u32> compared_number(u32 word);

/// Whether the Thumb instruction is a MOV PC, Rm, with which gcc ends a `switch`.
bool is_thumb_switch(u16 instruction);

/// The cases of such a `switch`. Its table lies among the constants, and one of the function's `literals`
/// names it. Called again after more of the function has been walked, it may find more.
std::vector<u32> thumb_switch_cases(const State& state, u32 jump, std::span<const u32> literals);

/// armcc ends a Thumb `switch` with a call of an ARM helper, which reads the bytes behind the call: the
/// number of cases, then for each case, and last for the default, how many halfwords after the first of these
/// bytes it begins.
struct ByteTable {
    u32 size = 0;
    std::vector<u32> cases;
};

/// The table at `address`, if the ARM routine that was called just before it reads one.
std::optional<ByteTable> byte_table_behind_call(const GuestModule& module, u32 routine, u32 address);

} // namespace recompiler::discovery
