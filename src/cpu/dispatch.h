// Finds the function that executes an opcode: its handler. The handlers run a stretch of code, up to the
// first branch that is taken, by jumping from each to the next. A loop that called them would take more time
// for its own jumps than they take for their work.
#pragma once

#include <array>
#include <cstring>
#include <type_traits>

#include "base/types.h"
#include "cpu/cpu.h"
#include "cpu/trail.h"
#include "memory/memory.h"

namespace cpu {

/// The two instruction sets, by the type of their opcodes.
using Arm = u32;
using Thumb = u16;

/// There is a limit because some builds do not turn a handler's last call into a jump, and then each
/// instruction of a stretch takes room on the stack.
inline constexpr u32 max_stretch_length = 64;

/// An instruction's number in its stretch, from 0.
using Place = size_t;

/// Instructions that follow one another within one page.
struct Stretch {
    memory::Memory& memory;
    /// Written only when an instruction raises an event, which ends the stretch.
    StepEvent& event;
    Place last = 0;

    // These describe the instruction at place 0. They are not used when the caller has fetched a single
    // instruction.
    const u8* code = nullptr;
    u32 address = 0;
    u32 trail_count = 0;
    InstructionTrail* trail = nullptr;
};

/// Executes an instruction whose condition has passed, and the rest of its stretch. Gives the place of the
/// last one that ran.
using InstructionHandler = Place (*)(Cpu&, u32 opcode, Stretch&, Place);

/// Indexed by the opcode's bits 27-20 and 7-4.
extern const std::array<InstructionHandler, 4096> arm_handlers;
/// Indexed by the opcode's bits 15-6.
extern const std::array<InstructionHandler, 1024> thumb_handlers;

/// The handler for an ARM instruction whose condition field is anything but `condition_always`.
Place arm_conditional(Cpu& cpu, u32 opcode, Stretch& stretch, Place place);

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

inline InstructionHandler arm_handler_for(u32 opcode) {
    // The product has a copy of bits 7-4 right below bits 27-20.
    return arm_handlers[(opcode & 0x0FF000F0) * 0x1001 >> 16];
}

template <class Set>
[[gnu::always_inline]] inline Place dispatch(Cpu& cpu, u32 opcode, Stretch& stretch, Place place) {
    if constexpr (std::is_same_v<Set, Thumb>) {
        return thumb_handlers[opcode >> 6](cpu, opcode, stretch, place);
    } else {
        // True unless the condition is `condition_always`. Written this way, the test needs no shift.
        if (opcode - (condition_always << 28) >= 1 << 28) [[unlikely]] {
            return arm_conditional(cpu, opcode, stretch, place);
        }
        return arm_handler_for(opcode)(cpu, opcode, stretch, place);
    }
}

/// Fetches the instruction at `place`, notes it in the trail, and runs it and the rest of the stretch.
template <class Set> [[gnu::always_inline]] inline Place run_from(Cpu& cpu, Stretch& stretch, Place place) {
    const Place offset = place * sizeof(Set);
    const u32 address = stretch.address + static_cast<u32>(offset);
    Set opcode;
    std::memcpy(&opcode, stretch.code + offset, sizeof opcode);
    const u32 step = stretch.trail_count + static_cast<u32>(place);
    stretch.trail->entries[step % InstructionTrail::length] = address + std::is_same_v<Set, Thumb>;
    cpu.r[reg_pc] = address + 2 * sizeof opcode;
    return dispatch<Set>(cpu, opcode, stretch, place);
}

} // namespace cpu
