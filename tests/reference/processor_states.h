// For tests that run random instructions in two ways and compare the processor's state afterwards.
#pragma once

#include <string>

#include "cpu/cpu.h"

/// Which NaN an operation gives is the host's choice: where both have one, `theirs` takes ours.
void accept_any_nan(const cpu::Cpu& ours, cpu::Cpu& theirs, u32 opcode);

/// Puts every register into its bank and blanks the copies that mean nothing, so that states which unicorn
/// holds for equal compare equal.
cpu::CpuRegisters comparable(cpu::Cpu cpu);

std::string describe(const cpu::Cpu& cpu);

/// How many times as long a run is to be: MORVEK_TEST_ROUNDS, or 1.
u32 rounds();
