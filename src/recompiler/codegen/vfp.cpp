// The floating-point unit: coprocessor 10 for singles, 11 for doubles. Results take the host's default
// rounding and set no exception bit; conversions that round as the FPSCR says are interpreted.
#include <algorithm>
#include <array>

#include "recompiler/codegen/arm.h"

namespace recompiler {
namespace {

/// In the order of the operation numbers in recomp.h's vfp_apply_s and vfp_apply_d.
constexpr std::array<std::string_view, 9> arithmetic = {
    "acc + a * b", "acc - a * b", "-acc + a * b", "-acc - a * b", "a * b",
    "-(a * b)",    "a + b",       "a - b",        "a / b",
};
// The opcode that `emit_vfp_data_processing` puts together, which also indexes `arithmetic`.
constexpr u32 op_divide = 8;
// From here to 12 the numbers are made up by `emit_vfp_data_processing` from an `op_others`
// instruction. An opcode that decodes directly to 9 through 14 goes to the interpreter instead.
constexpr u32 op_copy = 9;
constexpr u32 op_square_root = 12;
constexpr u32 op_others = 15; // the opcode under which bits 19-16 choose the operation

/// What a copy, an absolute value and a negation do to the word that holds the sign.
constexpr std::array<std::string_view, 3> sign_changes = {"", " & 0x7FFFFFFFu", " ^ 0x80000000u"};

// Singles and doubles share these words, so writing a double also changes the two singles that
// overlap it, if it has such.
constexpr u32 word_count = 32;

/// A register. There are 16 doubles, so the fifth bit of a double's number is dropped.
struct VfpRegister {
    bool wide = false;
    u32 number = 0;

    std::string value() const { return fmt::format("vfp_{}(ctx, {})", wide ? 'd' : 's', number); }
    std::string set(std::string_view to) const {
        return fmt::format("vfp_set_{}(ctx, {}, {});", wide ? 'd' : 's', number, to);
    }
    // Double 5 starts at word 10 and its high half is word 11; single 5 is word 5.
    u32 first_word() const { return wide ? number * 2 : number; }
    /// The word `index` places after the register's first. After the last register follows the first.
    std::string word(u32 index = 0) const {
        return fmt::format("ctx->vfp[{}]", (first_word() + index) % word_count);
    }
    // The bank is words 0 to 7, which are singles 0 to 7 or doubles 0 to 3.
    bool in_first_bank() const { return first_word() < 8; }
};

bool is_wide(const Instruction& in) {
    return in.flag(8);
}

// A single's extra bit is the lowest bit of its number: a field of 5 with the extra bit set is
// single 11. For a double the same field is simply 5.
VfpRegister register_at(const Instruction& in, bool wide, u32 low, u32 extra_bit) {
    return {wide, wide ? in.field(low, 4) : in.field(low, 4) * 2 + in.field(extra_bit, 1)};
}

VfpRegister register_d(const Instruction& in, bool wide) {
    return register_at(in, wide, 12, 22);
}

VfpRegister register_n(const Instruction& in, bool wide) {
    return register_at(in, wide, 16, 7);
}

VfpRegister register_m(const Instruction& in, bool wide) {
    return register_at(in, wide, 0, 5);
}

/// An operation is a short vector when the FPSCR says so, unless its destination is in the first bank.
Flow emit_vfp_vector_test(const Instruction& in, u32 op, VfpRegister d, VfpRegister n, VfpRegister m,
                          std::string_view scalar) {
    // The destination is known while translating, so no run-time test is written for the first
    // bank.
    if (d.in_first_bank()) {
        in.line("{{ {} }}", scalar);
    } else {
        // The vector length can change while the title runs, so the generated code tests it each
        // time. `vfp_vector` gets register numbers, not values, and `op` must keep the numbering
        // it expects.
        in.line("if (UNLIKELY(*ctx->fpscr & FPSCR_LEN)) vfp_vector(ctx, {}, {:d}, {}, {}, {}); else {{ {} }}",
                op, d.wide, d.number, n.number, m.number, scalar);
    }
    return Flow::continues;
}

// The generated code copies the operands into `a`, `b` and `acc` before it sets the destination,
// so the destination may also be an operand. These names must match those in `arithmetic`.
Flow emit_arithmetic(const Instruction& in, u32 op) {
    const bool wide = is_wide(in);
    const VfpRegister d = register_d(in, wide), n = register_n(in, wide), m = register_m(in, wide);
    const std::string_view result = op == op_divide && !wide ? "vfp_own_nan_s(a / b)" : arithmetic[op];
    return emit_vfp_vector_test(in, op, d, n, m,
                                fmt::format("{} a = {}, b = {}, acc = {}; {}", wide ? "double" : "float",
                                            n.value(), m.value(), d.value(), d.set(result)));
}

/// Moves work on bits: they never flush and never change a NaN.
std::string move_text(VfpRegister d, VfpRegister m, std::string_view sign_change) {
    if (!d.wide) return fmt::format("{} = {}{};", d.word(), m.word(), sign_change);
    // The sign of a double is in its second word, so the sign change applies to `high` and `low`
    // is copied as it is.
    return fmt::format("uint32_t low = {}, high = {}{}; {} = low; {} = high;", m.word(), m.word(1),
                       sign_change, d.word(), d.word(1));
}

std::string square_root_text(VfpRegister d, VfpRegister m) {
    return d.wide ? fmt::format("double v = {}; {}", m.value(), d.set("sqrt(v)"))
                  : d.set(fmt::format("vfp_own_nan_s(sqrtf({}))", m.value()));
}

Flow emit_unary(const Instruction& in, u32 op) {
    const VfpRegister d = register_d(in, is_wide(in)), m = register_m(in, is_wide(in));
    // There is no second operand, so `d` fills the place of `n`. The square root must be picked
    // out before the table is indexed: 9, 10 and 11 give entries 0, 1 and 2, and 12 would be past
    // the end.
    return emit_vfp_vector_test(in, op, d, d, m,
                                op == op_square_root ? square_root_text(d, m)
                                                     : move_text(d, m, sign_changes[op - op_copy]));
}

// Gives no text for what the interpreter must do. Bit 7 means something different in each group:
// signedness when converting from an integer, rounding toward zero when converting to one.
std::optional<std::string> compare_or_conversion(const Instruction& in) {
    const bool wide = is_wide(in), bit7 = in.flag(7);
    const VfpRegister d = register_d(in, wide), m = register_m(in, wide);
    switch (in.field(16, 4)) {
    case 0b0100: return fmt::format("vfp_compare(ctx, {}, {});", d.value(), m.value());
    case 0b0101: return fmt::format("vfp_compare(ctx, {}, 0.0);", d.value());
    case 0b0111: // to the other precision
        if (!bit7) return std::nullopt;
        // Bit 8 describes the source, so the destination is decoded again with the other width.
        // With a field of 3 and the extra bit set, it is single 7 when narrowing and double 3 when
        // widening.
        return register_d(in, !wide).set(fmt::format("({}){}", wide ? "float" : "double", m.value()));
    case 0b1000: // from an integer
        // The integer sits in a single register even when the result is a double. A double holds
        // every 32-bit integer exactly, so a conversion to single rounds once, in the final cast.
        return d.set(fmt::format("{}(double){}{}", wide ? "" : "(float)", bit7 ? "(int32_t)" : "",
                                 register_m(in, false).word()));
    case 0b1100: // to an integer, toward zero
    case 0b1101:
        if (!bit7) return std::nullopt;
        // Bit 16 tells the two cases apart: set for signed, clear for unsigned. Widening a single
        // to double first loses nothing.
        return fmt::format("{} = vfp_to_{}32({}{});", register_d(in, false).word(), in.flag(16) ? 's' : 'u',
                           wide ? "" : "(double)", m.value());
    default: return std::nullopt;
    }
}

std::string assignment(bool to_core, u32 core_register, std::string_view vfp_word) {
    const std::string core = register_text(core_register);
    return to_core ? fmt::format("{} = {};", core, vfp_word) : fmt::format("{} = {};", vfp_word, core);
}

// With PC as the destination, the top four bits go to the core's condition flags instead of a
// register: 0x60000000 sets Z and C and clears N and V.
Flow emit_status_transfer(const Instruction& in) {
    const u32 t = in.reg(12);
    if (!in.flag(20))
        in.line("*ctx->fpscr = {};", in.operand(t));
    else if (t != pc_register)
        in.line("ctx->r[{}] = *ctx->fpscr;", t);
    else
        in.line(
            "{{ uint32_t f = *ctx->fpscr; ctx->n = f >> 31; ctx->z = (f >> 30) & 1; ctx->c = (f >> 29) & 1; "
            "ctx->v = (f >> 28) & 1; }}");
    return Flow::continues;
}

// The register in bits 15-12 pairs with the first word and the one in bits 19-16 with the next.
// For two singles starting at 31, the second is word 0, because `word` wraps.
Flow emit_pair_move(const Instruction& in) {
    if (in.reg(12) == pc_register || in.reg(16) == pc_register) return emit_interpret(in);
    const VfpRegister m = register_m(in, is_wide(in));
    in.line("{} {}", assignment(in.flag(20), in.reg(12), m.word()),
            assignment(in.flag(20), in.reg(16), m.word(1)));
    return Flow::continues;
}

std::vector<std::string> vfp_register_words(VfpRegister first, u32 register_count) {
    std::vector<std::string> words;
    for (u32 index = 0; index < register_count * (first.wide ? 2 : 1); ++index)
        words.push_back(first.word(index));
    return words;
}

/// Writes a VLDR or VSTR that shares a span with its neighbours. False when it shares none.
bool write_through_spans(const Instruction& in, std::span<const std::string> words, i32 offset) {
    const bool is_load = in.flag(20);
    // Two places are enough because the caller comes here with one register, which is at most two
    // words.
    std::array<std::optional<SpanUse>, 2> spans;
    for (u32 i = 0; i < words.size(); ++i)
        spans[i] = record_access(in, in.reg(16), offset + static_cast<i32>(i * 4), 4, !is_load);
    // Nothing has been written yet, so the caller can still emit the ordinary transfer.
    if (!spans[0] && !spans[1]) return false;

    for (u32 i = 0; i < words.size(); ++i) {
        const std::string address = fmt::format("p + {}u", i * 4);
        if (is_load)
            in.line("{} = {};", words[i], span_read_text(spans[i], 4, address));
        else
            in.line("{};", span_write_text(spans[i], 4, address, words[i]));
    }
    return true;
}

Flow emit_load_or_store(const Instruction& in) {
    const u32 base = in.reg(16), length = in.field(0, 8);
    // Bit 24 without write-back marks a single-register transfer; the other forms move a run of
    // registers.
    const bool adds = in.flag(23), writes_back = in.flag(21), single = in.flag(24) && !writes_back;
    if (writes_back && base == pc_register) return emit_interpret(in);

    const std::string moved_base = fmt::format("base {} {}", adds ? '+' : '-', hex_text(length * 4));
    // `p` is the lowest address of the transfer. A run of 4 words going down from 0x1000 starts at
    // 0xFF0, while one going up starts at the base itself.
    in.line("{{ uint32_t base = {}, p = {};", in.operand(base), single || !adds ? moved_base : "base");

    const VfpRegister first = register_d(in, is_wide(in));
    // `length` counts words. An odd length with doubles rounds down: 5 moves two doubles, though
    // the base still moves by 20 bytes. A length too small for one register still moves one.
    const auto words = vfp_register_words(first, single ? 1 : std::max(first.wide ? length / 2 : length, 1u));
    const i32 offset = static_cast<i32>(length) * (adds ? 4 : -4);
    // The order matters: `write_through_spans` records accesses and writes text, so it must run
    // just for a single transfer whose base is not PC.
    if (!single || base == pc_register || !write_through_spans(in, words, offset))
        emit_span_transfer(in.out, in.flag(20), words);

    // `base` still holds the value from before the transfer, so the new address is computed from
    // that.
    if (writes_back) in.line("ctx->r[{}] = {};", base, moved_base);
    in.line("(void)p; }}");
    return Flow::continues;
}

} // namespace

Flow emit_vfp_data_processing(const Instruction& in) {
    // Gathers bits 23, 21, 20 and 6. An addition has 0, 1, 1 and 0, which gives 6, the place of "a
    // + b" in `arithmetic`.
    const u32 op = in.field(23, 1) << 3 | in.field(20, 2) << 1 | in.field(6, 1);
    if (op < arithmetic.size()) return emit_arithmetic(in, op);
    if (op != op_others) return emit_interpret(in);
    // Bits 16 and 7 choose among four operations: both clear is a copy, bit 7 alone an absolute
    // value, bit 16 alone a negation, and both a square root.
    if (in.field(17, 3) == 0) return emit_unary(in, op_copy + in.field(16, 1) * 2 + in.field(7, 1));

    const auto text = compare_or_conversion(in);
    if (!text) return emit_interpret(in);
    in.line("{}", *text);
    return Flow::continues;
}

Flow emit_vfp_system(const Instruction& in) {
    const bool names_fpscr = in.field(21, 3) == 0b111 && in.field(16, 4) == 1;
    if (names_fpscr) return emit_status_transfer(in);
    if (in.field(21, 3) != 0 || in.reg(12) == pc_register) return emit_interpret(in);
    // Decoding as a single also serves coprocessor 11 here: a field of 3 with bit 7 clear is word
    // 6, the low half of double 3.
    in.line("{}", assignment(in.flag(20), in.reg(12), register_n(in, false).word()));
    return Flow::continues;
}

Flow emit_vfp_transfer(const Instruction& in) {
    // This pattern must be tested first, since `emit_load_or_store` would read the same bits as
    // addressing flags.
    return in.field(21, 4) == 0b0010 ? emit_pair_move(in) : emit_load_or_store(in);
}

} // namespace recompiler
