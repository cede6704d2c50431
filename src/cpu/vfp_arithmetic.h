// VFP data processing: arithmetic on scalars and short vectors, compares and conversions. `F` is `f32` or
// `f64` throughout, and a register is known by the index of its first word in `Cpu::vfp`.
#pragma once

#include <bit>
#include <cmath>
#include <cstring>
#include <limits>

#include <fmt/format.h>

#include "base/log/log.h"
#include "base/sat.h"
#include "cpu/vfp.h"

namespace cpu::vfp {

inline constexpr base::Log nan_log{"morvek_cpu::vfp::nan"};

/// A bank is eight singles or four doubles.
inline constexpr u32 bank_words = 8;

enum class Rounding : u8 { nearest, up, down, toward_zero };

inline bool flushes_to_zero(u32 fpscr) {
    return bit(fpscr, 24);
}
inline Rounding rounding_of(u32 fpscr) {
    return static_cast<Rounding>(bits(fpscr, 22, 2));
}
inline u32 vector_stride(u32 fpscr) {
    return bits(fpscr, 20, 2) == 0b11 ? 2 : 1;
}
inline u32 vector_length(u32 fpscr) {
    return bits(fpscr, 16, 3) + 1;
}

template <class F> constexpr bool is_double = std::is_same_v<F, f64>;

template <class F> F read(const Cpu& cpu, u32 index) {
    F value;
    std::memcpy(&value, &cpu.vfp[index], sizeof value);
    return value;
}

template <class F> void write(Cpu& cpu, u32 index, F value) {
    std::memcpy(&cpu.vfp[index], &value, sizeof value);
}

/// An operation that makes a NaN of numbers gives a positive one on the console, and a negative one on x86.
template <class F> F own_nan(F value) {
    using Bits = std::conditional_t<is_double<F>, u64, u32>;
    constexpr F console_nan = std::numeric_limits<F>::quiet_NaN();
    return std::bit_cast<Bits>(value) == std::bit_cast<Bits>(-console_nan) ? console_nan : value;
}

/// Only computed results are flushed to zero: operands and plain moves never are.
template <class F> void write_result(Cpu& cpu, u32 index, F value) {
    // Singles are left out: translated code would lose too much time over their products and sums, and both
    // must give the same results.
    if constexpr (is_double<F>) value = own_nan(value);
    const bool flushes = flushes_to_zero(cpu.fpscr) && std::abs(value) < std::numeric_limits<F>::min();
    write(cpu, index, flushes ? std::copysign(F{0}, value) : value);
}

struct Registers {
    u32 d;
    u32 n;
    u32 m;
};

template <class F> [[gnu::always_inline]] inline Registers registers_of(u32 opcode) {
    return {vfp_index(opcode, field_d, is_double<F>), vfp_index(opcode, field_n, is_double<F>),
            vfp_index(opcode, field_m, is_double<F>)};
}

/// Each register steps through its own bank and wraps there. The first bank holds scalars: as a destination
/// it makes the whole instruction scalar, and as operand m the same register serves every element.
template <class F, class Compute>
[[gnu::always_inline]] inline void for_each_element(Cpu& cpu, u32 opcode, Compute compute) {
    Registers at = registers_of<F>(opcode);
    const u32 step = vector_stride(cpu.fpscr) * (is_double<F> ? 2 : 1);
    const auto next = [step](u32 index) {
        return index / bank_words * bank_words + (index + step) % bank_words;
    };
    for (u32 left = at.d < bank_words ? 1 : vector_length(cpu.fpscr);;) {
        compute(at);
        if (--left == 0) [[likely]] {
            return;
        }
        at = {next(at.d), next(at.n), at.m < bank_words ? at.m : next(at.m)};
    }
}

enum class VfpOp : u8 {
    MultiplyAccumulate,
    MultiplySubtract,
    NegateMultiplyAccumulate,
    NegateMultiplySubtract,
    Multiply,
    NegateMultiply,
    Add,
    Subtract,
    Divide,
};

inline constexpr const char* operation_names[] = {
    "MultiplyAccumulate",
    "MultiplySubtract",
    "NegateMultiplyAccumulate",
    "NegateMultiplySubtract",
    "Multiply",
    "NegateMultiply",
    "Add",
    "Subtract",
    "Divide",
};

/// A product is rounded before it is added; the build forbids the compiler to fuse the two.
template <VfpOp op, class F> F calculate(F d, F n, F m) {
    // clang-format off
    switch (op) {
    case VfpOp::MultiplyAccumulate:       return d + n * m;
    case VfpOp::MultiplySubtract:         return d - n * m;
    case VfpOp::NegateMultiplyAccumulate: return -d - n * m;
    case VfpOp::NegateMultiplySubtract:   return n * m - d;
    case VfpOp::Multiply:                 return n * m;
    case VfpOp::NegateMultiply:           return -(n * m);
    case VfpOp::Add:                      return n + m;
    case VfpOp::Subtract:                 return n - m;
    case VfpOp::Divide:                   return own_nan(n / m);
    }
    // clang-format on
    __builtin_unreachable();
}

/// The shortest decimal form, in which a whole number still shows that it is a float.
inline std::string operand_text(f64 value) {
    const std::string text = fmt::format("{}", value);
    return text.find_first_not_of("-0123456789") == std::string::npos ? text + ".0" : text;
}

/// Traces where a NaN is born, not where it is handed on.
[[gnu::cold, gnu::noinline]] inline void log_vfp_nan(const Cpu& cpu, u32 opcode, VfpOp op, f64 d, f64 n,
                                                     f64 m) {
    if (nan_log.enabled(base::LogLevel::trace) && !std::isnan(d) && !std::isnan(n) && !std::isnan(m)) {
        nan_log.trace(
            "NaN from {} at 0x{:08X} (0x{:08X}): operands [{}, {}, {}], fpscr 0x{:08X}, lr 0x{:08X}",
            operation_names[static_cast<u32>(op)], instruction_address(cpu), opcode, operand_text(n),
            operand_text(m), operand_text(d), cpu.fpscr, cpu.r[reg_lr]);
    }
}

template <class F, VfpOp op> void arithmetic(Cpu& cpu, u32 opcode) {
    for_each_element<F>(cpu, opcode, [&](Registers at) {
        const F d = read<F>(cpu, at.d);
        const F n = read<F>(cpu, at.n);
        const F m = read<F>(cpu, at.m);
        const F result = calculate<op>(d, n, m);
        if (std::isnan(result)) [[unlikely]] {
            log_vfp_nan(cpu, opcode, op, d, n, m);
        }
        write_result(cpu, at.d, result);
    });
}

/// VMOV, VABS and VNEG touch nothing but the sign bit, whatever the value is.
template <class F> void change_sign(Cpu& cpu, u32 opcode, bool clears, bool flips) {
    using Bits = std::conditional_t<is_double<F>, u64, u32>;
    constexpr Bits sign = std::bit_cast<Bits>(-F{0});
    for_each_element<F>(cpu, opcode, [&](Registers at) {
        write<Bits>(cpu, at.d, (read<Bits>(cpu, at.m) & ~(clears ? sign : 0)) ^ (flips ? sign : 0));
    });
}

template <class F> void square_root(Cpu& cpu, u32 opcode) {
    for_each_element<F>(cpu, opcode, [&](Registers at) {
        const F m = read<F>(cpu, at.m);
        if (!is_double<F> && m < 0) {
            nan_log.trace("NaN from VSQRT of {} at 0x{:08X}, lr 0x{:08X}", m, instruction_address(cpu),
                          cpu.r[reg_lr]);
        }
        write_result(cpu, at.d, own_nan(std::sqrt(m)));
    });
}

inline void compare(Cpu& cpu, f64 a, f64 b) {
    const u32 nzcv = a == b ? 0b0110 : a < b ? 0b1000 : a > b ? 0b0010 : 0b0011;
    cpu.fpscr = nzcv << 28 | bits(cpu.fpscr, 0, 28);
}

template <class F> void convert_precision(Cpu& cpu, u32 opcode) {
    using Other = std::conditional_t<is_double<F>, f32, f64>;
    write_result(cpu, registers_of<Other>(opcode).d,
                 static_cast<Other>(read<F>(cpu, registers_of<F>(opcode).m)));
}

template <class F> void convert_from_integer(Cpu& cpu, u32 opcode) {
    const u32 word = cpu.vfp[registers_of<f32>(opcode).m];
    const bool is_signed = bit(opcode, 7);
    write(cpu, registers_of<F>(opcode).d,
          is_signed ? static_cast<F>(static_cast<i32>(word)) : static_cast<F>(word));
}

/// Rounding toward zero is left to the conversion that follows.
inline f64 round_for_integer(f64 value, Rounding rounding) {
    switch (rounding) {
    case Rounding::nearest: return std::nearbyint(value);
    case Rounding::up: return std::ceil(value);
    case Rounding::down: return std::floor(value);
    default: return value;
    }
}

template <class F, class Integer> void convert_to_integer(Cpu& cpu, u32 opcode) {
    const Rounding rounding = bit(opcode, 7) ? Rounding::toward_zero : rounding_of(cpu.fpscr);
    const f64 value = round_for_integer(read<F>(cpu, registers_of<F>(opcode).m), rounding);
    write(cpu, registers_of<f32>(opcode).d, base::sat<Integer>(value));
}

/// The operations on one operand, which use the n field as more of their opcode.
template <class F> void extension(Cpu& cpu, u32 opcode, StepEvent& event) {
    const Registers at = registers_of<F>(opcode);
    const bool variant = bit(opcode, 7);
    switch (bits(opcode, 16, 4)) {
    case 0b0000: // VMOV, VABS
        return change_sign<F>(cpu, opcode, variant, false);
    case 0b0001: // VNEG, VSQRT
        return variant ? square_root<F>(cpu, opcode) : change_sign<F>(cpu, opcode, false, true);
    case 0b0100: return compare(cpu, read<F>(cpu, at.d), read<F>(cpu, at.m));
    case 0b0101: return compare(cpu, read<F>(cpu, at.d), 0.0);
    case 0b0111:
        return variant ? convert_precision<F>(cpu, opcode) : undefined_instruction(cpu, opcode, event);
    case 0b1000: return convert_from_integer<F>(cpu, opcode);
    case 0b1100: return convert_to_integer<F, u32>(cpu, opcode);
    case 0b1101: return convert_to_integer<F, i32>(cpu, opcode);
    default: return undefined_instruction(cpu, opcode, event);
    }
}

constexpr u32 operation_of(u32 opcode) {
    return bits(opcode, 23, 1) << 3 | bits(opcode, 20, 2) << 1 | bits(opcode, 6, 1);
}

constexpr bool is_defined(u32 operation) {
    return operation <= 0b100'0 || operation == 0b111'1;
}

template <class F, u32 operation> void operate(Cpu& cpu, u32 opcode, StepEvent& event) {
    // clang-format off
    switch (operation) {
    case 0b000'0: return arithmetic<F, VfpOp::MultiplyAccumulate>(cpu, opcode);
    case 0b000'1: return arithmetic<F, VfpOp::MultiplySubtract>(cpu, opcode);
    case 0b001'0: return arithmetic<F, VfpOp::NegateMultiplySubtract>(cpu, opcode);
    case 0b001'1: return arithmetic<F, VfpOp::NegateMultiplyAccumulate>(cpu, opcode);
    case 0b010'0: return arithmetic<F, VfpOp::Multiply>(cpu, opcode);
    case 0b010'1: return arithmetic<F, VfpOp::NegateMultiply>(cpu, opcode);
    case 0b011'0: return arithmetic<F, VfpOp::Add>(cpu, opcode);
    case 0b011'1: return arithmetic<F, VfpOp::Subtract>(cpu, opcode);
    case 0b100'0: return arithmetic<F, VfpOp::Divide>(cpu, opcode);
    case 0b111'1: return extension<F>(cpu, opcode, event);
    default:      return undefined_instruction(cpu, opcode, event);
    }
    // clang-format on
}

/// CDP; undefined for other coprocessors. The operation is a template argument, as the decode table knows it.
template <u32 operation> void data_processing(Cpu& cpu, u32 opcode, StepEvent& event) {
    if (!is_for_vfp(opcode)) [[unlikely]] {
        undefined_instruction(cpu, opcode, event);
    } else if (is_double_precision(opcode)) {
        operate<f64, operation>(cpu, opcode, event);
    } else {
        operate<f32, operation>(cpu, opcode, event);
    }
}

} // namespace cpu::vfp
