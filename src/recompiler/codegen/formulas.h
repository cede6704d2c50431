// The C formulas that the ARM and Thumb translators share. They speak of the locals that the
// translators declare: the operands `a` and `b`, the carry in `ci`, the result `r`, and `m`, the
// value to shift.
#pragma once

#include <string>
#include <string_view>

#include "base/types.h"

namespace recompiler {

namespace flags {
inline constexpr std::string_view sign_and_zero = "ctx->n = r >> 31; ctx->z = r == 0;";
inline constexpr std::string_view add = "ctx->c = r < a; ctx->v = ((a ^ r) & (b ^ r)) >> 31;";
inline constexpr std::string_view sub = "ctx->c = a >= b; ctx->v = ((a ^ b) & (a ^ r)) >> 31;";
inline constexpr std::string_view rsb = "ctx->c = b >= a; ctx->v = ((b ^ a) & (b ^ r)) >> 31;";
inline constexpr std::string_view adc =
    "ctx->c = ((uint64_t)a + b + ci) >> 32; ctx->v = ((a ^ r) & (b ^ r)) >> 31;";
inline constexpr std::string_view sbc =
    "ctx->c = (uint64_t)a >= (uint64_t)b + !ci; ctx->v = ((a ^ b) & (a ^ r)) >> 31;";
inline constexpr std::string_view rsc =
    "ctx->c = (uint64_t)b >= (uint64_t)a + !ci; ctx->v = ((b ^ a) & (b ^ r)) >> 31;";
/// Logical instructions take the carry from the shifter, whose carry is `sc`.
inline constexpr std::string_view logical = "ctx->c = sc;";
} // namespace flags

/// In the order of the instructions' two-bit field.
enum class Shift : u8 { Lsl, Lsr, Asr, Ror };

struct ShiftedText {
    std::string value;
    std::string carry;
};

/// `m` shifted by an immediate. An amount of 0 means 32 for LSR and ASR, and RRX for ROR.
ShiftedText shift_by_immediate(Shift shift, u32 amount);

/// The function of recomp.h that shifts by a register.
std::string_view shift_helper(Shift shift);

/// The low byte or halfword of a value (`size` is 1 or 2), sign-extended to a word.
std::string sign_extended(u32 size, std::string_view value);

/// The value, cut to the `size` bytes that a store takes.
std::string narrowed(u32 size, std::string_view value);

/// REV16 and REVSH.
std::string swapped_in_halves(std::string_view value);
std::string swapped_and_extended(std::string_view value);

} // namespace recompiler
