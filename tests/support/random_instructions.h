// Random instructions and random processor states, for tests that compare two ways of executing them.
// A seed gives the same sequence on every computer.
#pragma once

#include <random>
#include <span>
#include <string_view>

#include "cpu/cpu.h"
#include "memory/memory.h"

using Random = std::mt19937;

/// A family of encodings, top bit first: 0 and 1 are fixed and x is any bit. Four letters make a field:
/// cccc is a condition, rrrr a register other than r15 and pppp any register.
struct InstructionRow {
    std::string_view name;
    std::string_view pattern;
};

/// Together they hold every instruction of the processor, in the forms that the architecture defines.
std::span<const InstructionRow> arm_rows();
std::span<const InstructionRow> thumb_rows();

u32 random_opcode(Random& random, const InstructionRow& row);

/// Often a value at which carries, saturation or shifts change their behaviour.
u32 random_word(Random& random);

/// Any mode, any flags and any short-vector setting; r15 is left 0 and flush-to-zero is off.
cpu::Cpu random_cpu(Random& random, bool thumb);

/// The physical bytes behind `random_memory`: a prime number of pages, so that a wrong address bit shows.
inline constexpr u32 random_memory_size = 13 * memory::page_size;

/// Every virtual page is readable and writable; they repeat the first `random_memory_size` bytes of FCRAM.
memory::Memory random_memory(u32 seed);
