// The barrel shifter and the arithmetic unit with their flags, shared by ARM and Thumb instructions.
#pragma once

#include <algorithm>
#include <bit>

#include "cpu/instruction.h"

namespace cpu {

/// In the order of the instructions' shift field.
enum class Shift : u8 { lsl, lsr, asr, ror };

struct Shifted {
    u32 value;
    bool carry;
};

/// `amount` is 0 to 255.
template <Shift kind> constexpr Shifted shift(u32 value, u32 amount, bool carry) {
    // Widened to 64 bits, the last bit shifted out stays next to the result.
    const u32 distance = std::min(amount, 33u);
    if constexpr (kind == Shift::lsl) {
        const u64 wide = u64{value} << distance;
        return {static_cast<u32>(wide), amount == 0 ? carry : (wide >> 32 & 1) != 0};
    } else if constexpr (kind == Shift::ror) {
        const u32 rotated = std::rotr(value, static_cast<int>(amount));
        return {rotated, amount == 0 ? carry : bit(rotated, 31)};
    } else {
        const i64 wide = kind == Shift::asr ? i64{static_cast<i32>(value)} : i64{value};
        return {static_cast<u32>(wide >> distance), amount == 0 ? carry : (wide >> (distance - 1) & 1) != 0};
    }
}

/// `amount` is the instruction's five-bit field, where 0 means 32 for LSR and ASR and turns ROR into RRX.
template <Shift kind> constexpr Shifted shift_by_immediate(u32 value, u32 amount, bool carry) {
    if (amount != 0 || kind == Shift::lsl) {
        return shift<kind>(value, amount, carry);
    }
    return kind == Shift::ror ? Shifted{u32{carry} << 31 | value >> 1, bit(value, 0)}
                              : shift<kind>(value, 32, carry);
}

/// The eight bits of an ARM immediate operand, rotated right by twice the four bits above them.
constexpr Shifted rotated_immediate(u32 opcode, bool carry) {
    return shift<Shift::ror>(bits(opcode, 0, 8), 2 * bits(opcode, 8, 4), carry);
}

constexpr bool is_negative(u32 value) {
    return static_cast<i32>(value) < 0;
}

inline void set_nz(Psr& psr, u32 result) {
    psr.n = is_negative(result);
    psr.z = result == 0;
}

/// Sets the flags from the top four bits of a word.
inline void set_nzcv(Psr& psr, u32 word) {
    psr.n = bit(word, 31);
    psr.z = bit(word, 30);
    psr.c = bit(word, 29);
    psr.v = bit(word, 28);
}

template <bool sets_flags> inline u32 logical(Psr& psr, u32 result, bool shifter_carry) {
    if constexpr (sets_flags) {
        set_nz(psr, result);
        psr.c = shifter_carry;
    }
    return result;
}

template <bool sets_flags> inline u32 add(Psr& psr, u32 a, u32 b) {
    const u32 result = a + b;
    if constexpr (sets_flags) {
        set_nz(psr, result);
        psr.c = result < a;
        psr.v = is_negative((a ^ result) & (b ^ result));
    }
    return result;
}

template <bool sets_flags> inline u32 subtract(Psr& psr, u32 a, u32 b) {
    const u32 result = a - b;
    if constexpr (sets_flags) {
        set_nz(psr, result);
        psr.c = a >= b;
        psr.v = (static_cast<i32>(a) < static_cast<i32>(b)) != is_negative(result);
    }
    return result;
}

/// Subtraction with carry is the addition of the complement.
template <bool sets_flags> inline u32 add_with_carry(Psr& psr, u32 a, u32 b, bool carry) {
    const u64 sum = u64{a} + b + carry;
    const u32 result = static_cast<u32>(sum);
    if constexpr (sets_flags) {
        set_nz(psr, result);
        psr.c = sum >> 32 != 0;
        psr.v = is_negative((a ^ result) & (b ^ result));
    }
    return result;
}

/// In the order of the ARM instructions' operation field.
enum class AluOp : u8 { And, Eor, Sub, Rsb, Add, Adc, Sbc, Rsc, Tst, Teq, Cmp, Cmn, Orr, Mov, Bic, Mvn };

constexpr bool writes_result(AluOp op) {
    return op < AluOp::Tst || op > AluOp::Cmn;
}

template <AluOp op, bool sets_flags> inline u32 alu(Psr& psr, u32 n, Shifted operand) {
    using enum AluOp;
    const auto [m, carry] = operand;
    // clang-format off
    switch (op) {
    case And: case Tst: return logical<sets_flags>(psr, n & m, carry);
    case Eor: case Teq: return logical<sets_flags>(psr, n ^ m, carry);
    case Orr:           return logical<sets_flags>(psr, n | m, carry);
    case Bic:           return logical<sets_flags>(psr, n & ~m, carry);
    case Mov:           return logical<sets_flags>(psr, m, carry);
    case Mvn:           return logical<sets_flags>(psr, ~m, carry);
    case Add: case Cmn: return add<sets_flags>(psr, n, m);
    case Adc:           return add_with_carry<sets_flags>(psr, n, m, psr.c);
    case Sub: case Cmp: return subtract<sets_flags>(psr, n, m);
    case Sbc:           return add_with_carry<sets_flags>(psr, n, ~m, psr.c);
    case Rsb:           return subtract<sets_flags>(psr, m, n);
    case Rsc:           return add_with_carry<sets_flags>(psr, m, ~n, psr.c);
    }
    // clang-format on
    __builtin_unreachable();
}

/// Clamps to [low, high]; clamping sets the sticky Q flag.
inline i32 saturate(Psr& psr, i64 value, i64 low, i64 high) {
    const i64 clamped = std::clamp(value, low, high);
    psr.q |= clamped != value;
    return static_cast<i32>(clamped);
}

/// The low word of a signed sum; a sum that does not fit sets the sticky Q flag.
inline u32 wrap_setting_q(Psr& psr, i64 sum) {
    psr.q |= sum != static_cast<i32>(sum);
    return static_cast<u32>(sum);
}

constexpr u32 reverse_bytes(u32 value) {
    return __builtin_bswap32(value);
}
constexpr u32 reverse_bytes_in_halves(u32 value) {
    return std::rotr(reverse_bytes(value), 16);
}
constexpr u32 reverse_signed_half(u32 value) {
    return signed_field(reverse_bytes(value), 16, 16);
}
template <class T> constexpr u32 extend(u32 value) {
    return static_cast<u32>(static_cast<T>(value));
}

/// Where MRC puts a coprocessor's value: r15 stands for the flags.
inline void write_register_or_flags(Cpu& cpu, u32 index, u32 value) {
    if (index == reg_pc) {
        set_nzcv(cpu.cpsr, value);
    } else {
        cpu.r[index] = value;
    }
}

} // namespace cpu
