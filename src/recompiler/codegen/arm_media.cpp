// ARM saturation, parallel arithmetic, packing, extension and reversal. Each instruction computes one value
// for one register; encodings without a translation are left to the interpreter.
#include "recompiler/codegen/arm.h"
#include "recompiler/codegen/formulas.h"

namespace recompiler {
namespace {

using Value = std::optional<std::string>;

// The common end for the instructions here that yield a Value. A builder returns nullopt to refuse
// an encoding, and that and a destination of PC both go to the interpreter.
Flow write_value(const Instruction& in, u32 destination, const Value& value) {
    if (!value || destination == pc_register) return emit_interpret(in);
    in.line("ctx->r[{}] = {};", destination, *value);
    return Flow::continues;
}

std::string operand_n(const Instruction& in) {
    return in.operand(in.reg(16));
}

std::string operand_m(const Instruction& in) {
    return in.operand(in.reg(0));
}

/// An amount of 0 means an arithmetic shift by 32, which gives the same as one by 31.
u32 right_shift_amount(const Instruction& in) {
    // C leaves a shift of a 32-bit value by 32 undefined, and after 31 places just copies of the
    // sign bit remain.
    return in.field(7, 5) != 0 ? in.field(7, 5) : 31;
}

// op1 picks the signed or unsigned variant and op2 the operation. Both go to the helper as
// numbers, once the combinations that the architecture leaves unassigned are refused.
Value parallel_arithmetic(const Instruction& in) {
    const u32 op1 = in.field(20, 3), op2 = in.field(5, 3);
    if (op1 % 4 == 0 || op2 == 0b101 || op2 == 0b110) return std::nullopt;
    return fmt::format("media_parallel(ctx, {}, {}, {}, {})", op1, op2, operand_n(in), operand_m(in));
}

Value packed_halves(const Instruction& in) {
    // Bit 6 set takes the low half from the shifted operand; clear takes the high half from it.
    // With n = 0x11112222, m = 0x33334444 and a left shift of 16, the latter gives 0x44442222.
    if (in.flag(6)) {
        return fmt::format("((uint32_t)((int32_t){} >> {}) & 0xFFFF) | ({} & 0xFFFF0000u)", operand_m(in),
                           right_shift_amount(in), operand_n(in));
    }
    return fmt::format("({} & 0xFFFF) | (({} << {}) & 0xFFFF0000u)", operand_n(in), operand_m(in),
                       in.field(7, 5));
}

/// The instruction holds a signed width less one.
Value saturated_word(const Instruction& in) {
    const bool is_unsigned = in.flag(22);
    // The left shift is cut to 32 bits before it is widened, so bits pushed out at the top are
    // lost and don't count as saturation.
    const std::string shifted =
        in.flag(6) ? fmt::format("(int64_t)((int32_t){} >> {})", operand_m(in), right_shift_amount(in))
                   : fmt::format("(int64_t)(int32_t)({} << {})", operand_m(in), in.field(7, 5));
    // A field of 7 passes a width of 8 for the signed form, but 7 for the unsigned one.
    return fmt::format("media_saturate(ctx, {}, {}, {:d})", shifted, in.field(16, 5) + !is_unsigned,
                       is_unsigned);
}

// As saturated_word, but the width field has four bits and there is no shift.
Value saturated_halves(const Instruction& in) {
    const bool is_unsigned = in.flag(22);
    return fmt::format("media_saturate16(ctx, {}, {}, {:d})", operand_m(in), in.field(16, 4) + !is_unsigned,
                       is_unsigned);
}

// `x` may be pasted twice, so it must be an expression without side effects. Kinds 001 and 101
// have no instruction and give nullopt.
Value plain_extension(u32 kind, const std::string& x) {
    switch (kind) {
    case 0b000: // SXTB16
        return fmt::format("(({} & 0xFFFF) | (({} & 0xFFFF) << 16))", sign_extended(1, x),
                           sign_extended(1, fmt::format("({} >> 16)", x)));
    case 0b010: return sign_extended(1, x);                  // SXTB
    case 0b011: return sign_extended(2, x);                  // SXTH
    case 0b100: return fmt::format("({} & 0x00FF00FFu)", x); // UXTB16
    case 0b110: return fmt::format("({} & 0xFF)", x);        // UXTB
    case 0b111: return fmt::format("({} & 0xFFFF)", x);      // UXTH
    default: return std::nullopt;
    }
}

Value extension(const Instruction& in) {
    // The field counts bytes: 2 means a rotation by 16, which brings byte 2 to the bottom before
    // it is extended.
    const u32 rotation = in.field(10, 2) * 8;
    const std::string source =
        rotation ? fmt::format("ror32({}, {})", operand_m(in), rotation) : operand_m(in);
    const Value extended = plain_extension(in.field(20, 3), source);
    // Register 15 in bits 19-16 marks the form without an addend, so PC is not read.
    if (!extended || in.reg(16) == pc_register) return extended;
    // The kinds ending in 00 extend two bytes into two halves. These are added separately, so that
    // no carry passes from the low half to the high one.
    const bool in_halves = in.field(20, 2) == 0;
    return in_halves ? fmt::format("add_halves({}, {})", operand_n(in), *extended)
                     : fmt::format("{} + {}", operand_n(in), *extended);
}

/// Packing, extension, saturation, selection and reversal.
Value rearrangement(const Instruction& in) {
    const u32 op1 = in.field(20, 3), op2 = in.field(5, 3);
    if (op2 == 0b011) return extension(in);
    // An even op2 means just that bit 5 is clear. Its other two bits are the shift's direction and
    // the lowest bit of the amount, so they can't help to choose the instruction.
    if (op2 % 2 == 0) return op1 == 0 ? packed_halves(in) : in.flag(21) ? saturated_word(in) : std::nullopt;

    const std::string m = operand_m(in);
    // The key is op1 followed by op2, three bits each, with the digit separator between them.
    switch (op1 << 3 | op2) {
    case 0b000'101: return fmt::format("media_select(ctx, {}, {})", operand_n(in), m);
    case 0b010'001:
    case 0b110'001: return saturated_halves(in);
    case 0b011'001: return fmt::format("__builtin_bswap32({})", m);
    case 0b011'101: return swapped_in_halves("(" + m + ")");
    case 0b111'001: return fmt::format("reverse_bits({})", m);
    case 0b111'101: return swapped_and_extended("(" + m + ")");
    default: return std::nullopt;
    }
}

/// USAD8 and USADA8. The bit field instructions around them belong to later processors.
Value absolute_differences(const Instruction& in) {
    if (in.field(20, 3) != 0 || in.field(5, 3) != 0) return std::nullopt;
    const std::string sum = fmt::format("media_usad8({}, {})", operand_m(in), in.operand(in.reg(8)));
    // Register 15 in the accumulator field means USAD8, which has no addend. The destination is in
    // bits 19-16, which is why emit_media passes that register for this group.
    return in.reg(12) == pc_register ? sum : sum + " + " + register_text(in.reg(12));
}

} // namespace

Flow emit_saturating_arithmetic(const Instruction& in) {
    const bool doubles = in.flag(22), subtracts = in.flag(21);
    // The doubling saturates on its own, before the sum does. Both steps work in 64 bits, so
    // 0x7FFFFFFF + 1 is seen as too large instead of wrapping.
    const std::string second =
        doubles ? fmt::format("saturate(ctx, (int64_t)(int32_t){} * 2)", operand_n(in)) : operand_n(in);
    return write_value(in, in.reg(12),
                       fmt::format("saturate(ctx, (int64_t)(int32_t){} {} (int32_t){})", operand_m(in),
                                   subtracts ? '-' : '+', second));
}

Flow emit_count_leading_zeros(const Instruction& in) {
    if (in.reg(12) == pc_register) return emit_interpret(in);
    // __builtin_clz is undefined for 0, for which the instruction gives 32.
    in.line("{{ uint32_t m = {}; ctx->r[{}] = m ? __builtin_clz(m) : 32; }}", operand_m(in), in.reg(12));
    return Flow::continues;
}

Flow emit_media(const Instruction& in) {
    // Bits 24-23 split the media space into four groups. The third is the signed multiplies, which
    // check their own destinations.
    switch (in.field(23, 2)) {
    case 0b00: return write_value(in, in.reg(12), parallel_arithmetic(in));
    case 0b01: return write_value(in, in.reg(12), rearrangement(in));
    case 0b10: return emit_signed_multiply(in);
    default: return write_value(in, in.reg(16), absolute_differences(in));
    }
}

} // namespace recompiler
