// From an opcode to the function that executes it. The tables are built at compile time; they stand in a
// header so that the loops of `cpu/step.h` can be inlined into their callers.
#pragma once

#include <array>

#include "base/types.h"
#include "cpu/cpu.h"

namespace cpu {

/// Executes an instruction whose condition has passed. It writes the event only to raise one.
using InstructionHandler = void (*)(Cpu&, u32 opcode, memory::Memory&, StepEvent&);

/// By bits 27-20 and 7-4.
extern const std::array<InstructionHandler, 4096> arm_handlers;
/// By bits 15-6.
extern const std::array<InstructionHandler, 1024> thumb_handlers;

/// Executes an ARM instruction whose condition field is `condition_unconditional`.
void arm_unconditional(Cpu& cpu, u32 opcode, memory::Memory& memory, StepEvent& event);

inline constexpr u32 condition_always = 14;
inline constexpr u32 condition_unconditional = 15;

/// The conditions come in pairs; the odd one of each is the opposite of the even one.
constexpr bool condition_holds(u32 condition, bool n, bool z, bool c, bool v) {
    const bool even[] = {z, c, n, v, c && !z, n == v, !z && n == v, true};
    return even[condition / 2] != (condition % 2 == 1);
}

/// For each value of the flags NZCV, one bit for each condition that holds.
inline constexpr std::array<u16, 16> conditions_by_flags = [] {
    std::array<u16, 16> table{};
    for (u32 flags = 0; flags < 16; ++flags) {
        for (u32 condition = 0; condition < 16; ++condition) {
            const bool holds = condition_holds(condition, flags & 8, flags & 4, flags & 2, flags & 1);
            table[flags] |= static_cast<u16>(holds << condition);
        }
    }
    return table;
}();

/// False for `condition_unconditional`.
inline bool condition_passes(const Psr& psr, u32 condition) {
    const u32 flags = ((psr.n * 2u + psr.z) * 2u + psr.c) * 2u + psr.v;
    return (conditions_by_flags[flags] >> condition) & 1;
}

inline void dispatch_arm(Cpu& cpu, u32 opcode, memory::Memory& memory, StepEvent& event) {
    const u32 condition = opcode >> 28;
    if (condition == condition_always || condition_passes(cpu.cpsr, condition)) [[likely]] {
        arm_handlers[((opcode >> 16) & 0xFF0) | ((opcode >> 4) & 0xF)](cpu, opcode, memory, event);
    } else if (condition == condition_unconditional) [[unlikely]] {
        arm_unconditional(cpu, opcode, memory, event);
    }
}

inline void dispatch_thumb(Cpu& cpu, u16 opcode, memory::Memory& memory, StepEvent& event) {
    thumb_handlers[opcode >> 6](cpu, opcode, memory, event);
}

} // namespace cpu
