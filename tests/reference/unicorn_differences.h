// Where the interpreter and unicorn may differ: what the architecture leaves open, what this system defines
// in its own way, and unicorn's own faults. `tests/cpu` pins down what the interpreter does in those places.
#pragma once

#include <optional>
#include <string_view>

#include "cpu/cpu.h"

/// Why the instruction cannot be compared from this state, or nothing when it can.
std::optional<std::string_view> known_difference(const cpu::Cpu& cpu, u32 opcode, memory::Memory& memory);
