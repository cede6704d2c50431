// What instructions of every kind share: reading their fields, writing registers, branching and raising
// events. Only the interpreter's own files include it.
#pragma once

#include <type_traits>

#include "cpu/dispatch.h"

namespace cpu {

/// The four-bit register number whose lowest bit is `low`.
constexpr u32 register_at(u32 opcode, u32 low) {
    return bits(opcode, low, 4);
}

/// A field of `count` bits from bit `low`, sign-extended.
constexpr u32 signed_field(u32 value, u32 low, u32 count) {
    return static_cast<u32>(sign_extend(value >> low, count));
}

constexpr i32 signed_half(u32 value, bool top) {
    return static_cast<i16>(top ? value >> 16 : value);
}

inline void branch_arm(Cpu& cpu, u32 target) {
    cpu.r[reg_pc] = target & ~3u;
    cpu.branched = true;
}

inline void branch_thumb(Cpu& cpu, u32 target) {
    cpu.r[reg_pc] = target & ~1u;
    cpu.branched = true;
}

inline void branch_in_current_state(Cpu& cpu, u32 target) {
    cpu.cpsr.thumb ? branch_thumb(cpu, target) : branch_arm(cpu, target);
}

/// Bit 0 of the target chooses the instruction set.
inline void branch_exchange(Cpu& cpu, u32 target) {
    cpu.cpsr.thumb = bit(target, 0);
    branch_in_current_state(cpu, target);
}

/// A register write by an ARM instruction: one to r15 is a branch that stays in ARM state.
inline void write_register(Cpu& cpu, u32 index, u32 value) {
    if (index == reg_pc) [[unlikely]] {
        branch_arm(cpu, value);
    } else {
        cpu.r[index] = value;
    }
}

/// A register write by a load: one to r15 is a branch that may change the instruction set.
inline void write_register_exchanging(Cpu& cpu, u32 index, u32 value) {
    if (index == reg_pc) [[unlikely]] {
        branch_exchange(cpu, value);
    } else {
        cpu.r[index] = value;
    }
}

/// A register that an ARM instruction reads in its second cycle, when r15 has moved on by one instruction.
inline u32 read_register_late(const Cpu& cpu, u32 index) {
    return cpu.r[index] + (index == reg_pc ? 4 : 0);
}

/// The two registers of a 64-bit accumulator: the high word's number is in bits 19-16, the low one's in
/// 15-12.
inline u64 read_long(const Cpu& cpu, u32 opcode) {
    return u64{cpu.r[register_at(opcode, 16)]} << 32 | cpu.r[register_at(opcode, 12)];
}

inline void write_long(Cpu& cpu, u32 opcode, u64 value) {
    write_register(cpu, register_at(opcode, 12), static_cast<u32>(value));
    write_register(cpu, register_at(opcode, 16), static_cast<u32>(value >> 32));
}

/// Loads a `T` and extends it to a word as its signedness says.
template <class T> [[gnu::always_inline]] inline u32 load(memory::Memory& memory, u32 address) {
    return static_cast<u32>(memory::bus_read<T>(memory, address));
}

template <class T> [[gnu::always_inline]] inline void store(memory::Memory& memory, u32 address, u32 value) {
    bus_write(memory, address, static_cast<std::make_unsigned_t<T>>(value));
}

inline void no_effect(Cpu&, u32) {}

inline void undefined_instruction(Cpu& cpu, u32 opcode, StepEvent& event) {
    event = {StepKind::Undefined, instruction_address(cpu), opcode};
}

/// Makes an `InstructionHandler` of an instruction's body, which takes the memory and the event only if it
/// needs them.
template <class Set, auto body>
[[gnu::flatten]] Place handler_in(Cpu& cpu, u32 opcode, Stretch& stretch, Place place) {
    using Body = decltype(body);
    // Knowing this, the compiler drops the test below for a body that cannot branch.
    if (cpu.branched) __builtin_unreachable();

    if constexpr (std::is_invocable_v<Body, Cpu&, u32>) {
        body(cpu, opcode);
    } else if constexpr (std::is_invocable_v<Body, Cpu&, u32, memory::Memory&>) {
        body(cpu, opcode, stretch.memory);
    } else if constexpr (std::is_invocable_v<Body, Cpu&, u32, StepEvent&>) {
        body(cpu, opcode, stretch.event);
        if (stretch.event) return place;
    } else {
        body(cpu, opcode, stretch.memory, stretch.event);
        if (stretch.event) return place;
    }
    if (cpu.branched || place == stretch.last) [[unlikely]] {
        return place;
    }
    return run_from<Set>(cpu, stretch, place + 1);
}

} // namespace cpu
