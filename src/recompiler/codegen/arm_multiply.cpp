// The ARM multiplies. In all of them bits 19-16 name the destination, or its high word, bits 15-12
// the accumulator, or the low word, and bits 3-0 and 11-8 the factors.
#include "recompiler/codegen/arm.h"
#include "recompiler/codegen/formulas.h"

namespace recompiler {
namespace {

// Decodes the four register fields once. The factors are ready as text, while `high` and `low`
// stay numbers because they may be written.
struct Multiply {
    explicit Multiply(const Instruction& in)
        : high(in.reg(16)), low(in.reg(12)), first(in.operand(in.reg(0))), second(in.operand(in.reg(8))) {}

    // May name register 15, which does no harm: write_pair then drops the text and interprets the
    // instruction.
    std::string pair() const { return fmt::format("((uint64_t)ctx->r[{}] << 32 | ctx->r[{}])", high, low); }
    std::string unsigned_product() const { return fmt::format("(uint64_t){} * {}", first, second); }
    // Multiplied as signed, then converted to unsigned, so that adding an accumulator wraps modulo
    // 2^64 instead of being undefined in C.
    std::string signed_product() const {
        return fmt::format("(uint64_t)((int64_t)(int32_t){} * (int32_t){})", first, second);
    }

    u32 high;
    u32 low;
    std::string first;
    std::string second;
};

// The values are bits 23-21 of the instruction. `mls` has no case in emit_multiply and goes to the
// interpreter.
enum MultiplyOp : u32 { mul, mla, umaal, mls, umull, umlal, smull, smlal };

Flow write_word(const Instruction& in, const Multiply& x, std::string_view value) {
    // Tested before anything is written, so refusing leaves no partial statement behind.
    if (x.high == pc_register) return emit_interpret(in);
    in.line("ctx->r[{}] = {};", x.high, value);
    return Flow::continues;
}

Flow write_pair(const Instruction& in, const Multiply& x, std::string_view value, bool sets_flags = false) {
    if (x.high == pc_register || x.low == pc_register) return emit_interpret(in);
    // `r` holds the full result before either register changes, since the value may read both as
    // its accumulator. N is bit 63, and Z looks at all 64 bits.
    in.line("{{ uint64_t r = {}; ctx->r[{}] = (uint32_t)r; ctx->r[{}] = (uint32_t)(r >> 32);{} }}", value,
            x.low, x.high, sets_flags ? " ctx->n = r >> 63; ctx->z = r == 0;" : "");
    return Flow::continues;
}

/// A signed sum that sets Q when it does not fit.
Flow write_accumulated(const Instruction& in, const Multiply& x, std::string_view product) {
    // The products passed here are 64 bits wide or small enough to add to, and `accumulate`
    // receives the sum before it is narrowed to a register.
    return write_word(in, x, fmt::format("accumulate(ctx, {} + (int32_t){})", product, in.operand(x.low)));
}

Flow write_added_to_pair(const Instruction& in, const Multiply& x, std::string_view product) {
    // Converting a negative product extends its sign, so -1 lowers the pair by one.
    return write_pair(in, x, fmt::format("{} + (uint64_t){}", x.pair(), product));
}

// The low 32 bits of a product are the same for signed and unsigned factors, so plain unsigned
// arithmetic is enough. The local is named `r` because the shared flag text reads that name.
Flow emit_short_multiply(const Instruction& in, const Multiply& x, bool accumulates) {
    if (x.high == pc_register) return emit_interpret(in);
    in.line("{{ uint32_t r = {} * {}{}; ctx->r[{}] = r;{}{} }}", x.first, x.second,
            accumulates ? " + " + in.operand(x.low) : "", x.high, in.flag(20) ? " " : "",
            in.flag(20) ? flags::sign_and_zero : "");
    return Flow::continues;
}

/// SMUAD and its kin: the products of the low and of the high halves, added or subtracted.
std::string dual_product(const Instruction& in, const Multiply& x) {
    // Bit 5 exchanges the halves of the second factor. For 0x00020003 and 0x00040005 the sum is 3
    // * 5 + 2 * 4 = 23, and 3 * 4 + 2 * 5 = 22 when exchanged.
    const std::string second = in.flag(5) ? fmt::format("ror32({}, 16)", x.second) : x.second;
    return fmt::format(
        "((int64_t)(int16_t){0} * (int16_t){1} {2} (int64_t)(int16_t)({0} >> 16) * (int16_t)({1} >> 16))",
        x.first, second, in.flag(6) ? '-' : '+');
}

/// SMMUL, SMMLA and SMMLS.
std::string most_significant_word(const Instruction& in, const Multiply& x) {
    // Register 15 as the accumulator means that there is none.
    const std::string accumulator =
        x.low == pc_register ? "0" : fmt::format("((uint64_t)ctx->r[{}] << 32)", x.low);
    // The sum is formed in 64 bits before the high word is taken, so low bits count: an
    // accumulator of 5 less a product of 1 gives 4. Bit 5 rounds by adding half of the high word's
    // unit.
    return fmt::format("(uint32_t)(({} {} {}{}) >> 32)", accumulator, in.flag(6) ? '-' : '+',
                       x.signed_product(), in.flag(5) ? " + 0x80000000u" : "");
}

} // namespace

Flow emit_multiply(const Instruction& in) {
    const Multiply x(in);
    const bool sets_flags = in.flag(20);
    switch (in.field(21, 3)) {
    case mul: return emit_short_multiply(in, x, false);
    case mla: return emit_short_multiply(in, x, true);
    case umaal:
        // Cannot overflow: the largest product plus two words of 0xFFFFFFFF is exactly 2^64 - 1.
        return write_pair(in, x,
                          fmt::format("{} + ctx->r[{}] + ctx->r[{}]", x.unsigned_product(), x.low, x.high));
    case umull: return write_pair(in, x, x.unsigned_product(), sets_flags);
    case umlal: return write_pair(in, x, x.unsigned_product() + " + " + x.pair(), sets_flags);
    case smull: return write_pair(in, x, x.signed_product(), sets_flags);
    case smlal: return write_pair(in, x, x.signed_product() + " + " + x.pair(), sets_flags);
    default: return emit_interpret(in);
    }
}

Flow emit_halfword_multiply(const Instruction& in) {
    const Multiply x(in);
    // Bit 6 picks the half of the second factor, and bit 5 that of the first.
    const std::string second = fmt::format("HALF({}, {})", x.second, in.field(6, 1));
    const std::string by_half = fmt::format("HALF({}, {}) * {}", x.first, in.field(5, 1), second);
    // A word times a half has up to 48 bits, of which the low 16 are dropped.
    const std::string by_word = fmt::format("(((int64_t)(int32_t){} * {}) >> 16)", x.first, second);
    switch (in.field(21, 2)) {
    case 0b00: return write_accumulated(in, x, by_half); // SMLAxy
    case 0b01:
        // The first factor is a whole word here, so bit 5 is free to tell the form without an
        // accumulator from the one with it.
        return in.flag(5) ? write_word(in, x, "(uint32_t)" + by_word)
                          : write_accumulated(in, x, by_word);                  // SMULWy, SMLAWy
    case 0b10: return write_added_to_pair(in, x, fmt::format("({})", by_half)); // SMLALxy
    default: return write_word(in, x, fmt::format("(uint32_t)({})", by_half));  // SMULxy
    }
}

Flow emit_signed_multiply(const Instruction& in) {
    const Multiply x(in);
    switch (in.field(20, 3)) {
    case 0b000:
        // No accumulator, but the value still passes through `accumulate`: two products of -0x8000
        // by itself add up to 2^31, which doesn't fit in a signed word.
        if (x.low == pc_register)
            return write_word(in, x, fmt::format("accumulate(ctx, {})", dual_product(in, x)));
        return write_accumulated(in, x, dual_product(in, x));
    // The 64-bit forms add to the register pair and wrap, so they don't go through `accumulate`.
    case 0b100: return write_added_to_pair(in, x, dual_product(in, x));
    case 0b101: return write_word(in, x, most_significant_word(in, x));
    default: return emit_interpret(in);
    }
}

} // namespace recompiler
