/*
 * Turns a Thumb instruction into C text by decoding its bit fields. `emit_thumb` picks a form by
 * the top four bits, and the form's function decodes the rest and writes statements through a few
 * shared writers for sums, assignments and transfers. The returned `Flow` tells the caller whether
 * control can go on to the next instruction. Statements that need locals stand in their own
 * braces, so the names can recur from one instruction to the next. Encodings that no form takes go
 * to `emit_interpret`.
 */
#include "recompiler/codegen/thumb.h"

#include <array>

#include "recompiler/codegen/formulas.h"

namespace recompiler {
namespace {

/// Most forms name low registers only, in three bits.
u32 low_register(const Instruction& in, u32 low) {
    return in.field(low, 3);
}

std::string low_operand(const Instruction& in, u32 low) {
    return register_text(low_register(in, low));
}

Flow assign(const Instruction& in, u32 destination, std::string_view value) {
    in.line("ctx->r[{}] = {};", destination, value);
    return Flow::continues;
}

/// A literal's address, and that of ADD Rd, PC: both count from PC rounded down to a word.
std::string literal_address(const Instruction& in) {
    // At 0x1002 with a field of 3, this gives 0x1000 + 4 + 12 = 0x1010.
    return address_text(in.context.in_module, (in.address & ~3u) + 4 + in.field(0, 8) * 4);
}

/// Writes a sum or a difference that sets all four flags. A compare has no destination.
Flow write_sum(const Instruction& in, std::string_view a, std::string_view b, bool subtracts,
               std::optional<u32> destination) {
    // The operands are copied to `a` and `b` first, because the destination may be one of them and
    // the flag formulas still need the old values.
    in.line("{{ uint32_t a = {}, b = {}, r = a {} b; {}{} {} }}", a, b, subtracts ? '-' : '+',
            destination ? fmt::format("ctx->r[{}] = r; ", *destination) : "", flags::sign_and_zero,
            subtracts ? flags::sub : flags::add);
    return Flow::continues;
}

// The shift field is 0 to 2 here, since `emit_thumb` sends 3 to `emit_add_or_subtract`.
Flow emit_shift(const Instruction& in) {
    const auto shift = static_cast<Shift>(in.field(11, 2));
    const u32 amount = in.field(6, 5);
    const ShiftedText shifted = shift_by_immediate(shift, amount);
    // LSL by 0 is a plain move that sets N and Z, so C must keep its value.
    const bool keeps_carry = shift == Shift::Lsl && amount == 0;
    in.line("{{ uint32_t m = {}, r = {};{} ctx->r[{}] = r; {} }}", low_operand(in, 3), shifted.value,
            keeps_carry ? "" : fmt::format(" ctx->c = {};", shifted.carry), low_register(in, 0),
            flags::sign_and_zero);
    return Flow::continues;
}

Flow emit_add_or_subtract(const Instruction& in) {
    // The same three bits are either a small constant, 0 to 7, or a register number.
    const std::string second = in.flag(10) ? fmt::format("{}u", in.field(6, 3)) : low_operand(in, 6);
    return write_sum(in, low_operand(in, 3), second, in.flag(9), low_register(in, 0));
}

Flow emit_immediate_operation(const Instruction& in) {
    const u32 d = low_register(in, 8), value = in.field(0, 8);
    const std::string immediate = fmt::format("{}u", value);
    // MOV, CMP, ADD and SUB, in this order; the last two share the default case, where bit 11
    // means subtract.
    switch (in.field(11, 2)) {
    case 0b00:
        // The value is at most 255, so N is 0 and Z is known at translation time. C and V stay as
        // they were.
        in.line("ctx->r[{}] = {}; ctx->n = 0; ctx->z = {:d};", d, immediate, value == 0);
        return Flow::continues;
    case 0b01: return write_sum(in, register_text(d), immediate, true, std::nullopt);
    default: return write_sum(in, register_text(d), immediate, in.flag(11), d);
    }
}

// The statements in `result` may use the locals `a`, `b` and `r` that `emit_thumb_alu` declares.
struct AluOperation {
    std::string_view result;     // statements that leave it in `r`
    std::string_view flags = {}; // C and V, where they change
    bool writes = true;
};

// The index is the operation field, so the order is fixed: AND, EOR, LSL, LSR, ASR, ADC, SBC, ROR,
// TST, NEG, CMP, CMN, ORR, MUL, BIC, MVN. The shifts start from the old C, which a shift by zero
// must keep. NEG sets V for 0x80000000 alone, the one value whose negation has the same top bit
// set.
constexpr std::array<AluOperation, 16> alu_operations = {{
    {"r = a & b;"},
    {"r = a ^ b;"},
    {"uint8_t sc = ctx->c; r = shift_lsl(a, b, &sc);", flags::logical},
    {"uint8_t sc = ctx->c; r = shift_lsr(a, b, &sc);", flags::logical},
    {"uint8_t sc = ctx->c; r = shift_asr(a, b, &sc);", flags::logical},
    {"uint8_t ci = ctx->c; r = a + b + ci;", flags::adc},
    {"uint8_t ci = ctx->c; r = a - b - !ci;", flags::sbc},
    {"uint8_t sc = ctx->c; r = shift_ror(a, b, &sc);", flags::logical},
    {"r = a & b;", {}, false},
    {"r = 0 - b;", "ctx->c = b == 0; ctx->v = (b & r) >> 31;"},
    {"r = a - b;", flags::sub, false},
    {"r = a + b;", flags::add, false},
    {"r = a | b;"},
    {"r = a * b;"},
    {"r = a & ~b;"},
    {"r = ~b;"},
}};

Flow emit_thumb_alu(const Instruction& in) {
    const AluOperation& operation = alu_operations[in.field(6, 4)];
    const std::string d = low_operand(in, 0);
    in.line("{{ uint32_t a = {}, b = {}, r; {} {}{}{}{} }}", d, low_operand(in, 3), operation.result,
            operation.writes ? d + " = r; " : "", flags::sign_and_zero, operation.flags.empty() ? "" : " ",
            operation.flags);
    return Flow::continues;
}

/// The forms that reach all 16 registers. A write of PC by ADD or MOV stays in Thumb state.
Flow emit_thumb_exchange(const Instruction& in) {
    enum : u32 { Add, Compare, Move, Exchange };
    // The destination's top bit stands apart, in bit 7: with bit 7 set and low bits 101, `d` is
    // 13.
    const u32 op = in.field(8, 2), d = in.field(7, 1) << 3 | low_register(in, 0), m = in.reg(3);
    if (op == Exchange) return emit_exchange(in, m, in.flag(7));
    if (op == Compare) return write_sum(in, in.operand(d), in.operand(m), true, std::nullopt);

    const std::string value = op == Add ? in.operand(d) + " + " + in.operand(m) : in.operand(m);
    if (d != pc_register) return assign(in, d, value);
    // `mov pc, lr` is the usual return, so it leaves the function; other writes of PC go through
    // the dispatcher with the computed target.
    if (op == Move && m == link_register)
        in.leave("ctx->r[15] = ctx->r[14] & ~1u; RETURN();");
    else
        in.leave("target = {} & ~1u; goto dispatch;", op == Add ? "(" + value + ")" : value);
    return Flow::leaves;
}

struct TransferKind {
    u32 size;
    bool is_load;
    bool is_signed = false;
};

Flow write_transfer(const Instruction& in, TransferKind kind, u32 data, std::string_view address,
                    const std::optional<SpanUse>& span = std::nullopt) {
    // A load widens to the full register, with the sign if the kind asks for it; a store cuts the
    // register down to the size instead.
    if (kind.is_load) {
        const std::string value = span_read_text(span, kind.size, address);
        return assign(in, data, kind.is_signed ? sign_extended(kind.size, value) : value);
    }
    in.line("{};", span_write_text(span, kind.size, address, narrowed(kind.size, register_text(data))));
    return Flow::continues;
}

Flow emit_register_offset_transfer(const Instruction& in) {
    // STR, STRH, STRB, LDRSB, LDR, LDRH, LDRB, LDRSH
    static constexpr std::array<TransferKind, 8> kinds = {{{4, false},
                                                           {2, false},
                                                           {1, false},
                                                           {1, true, true},
                                                           {4, true},
                                                           {2, true},
                                                           {1, true},
                                                           {2, true, true}}};
    return write_transfer(in, kinds[in.field(9, 3)], low_register(in, 0),
                          low_operand(in, 3) + " + " + low_operand(in, 6));
}

// The access is recorded by base and constant offset, which is what span planning needs, and the
// same call yields the span to use, if there is one. Transfers with a register offset have no such
// constant and go without.
Flow emit_offset_transfer(const Instruction& in, u32 size, u32 data, u32 base, u32 offset) {
    const bool is_load = in.flag(11);
    return write_transfer(in, {size, is_load}, data, register_text(base) + " + " + hex_text(offset),
                          record_access(in, base, static_cast<i32>(offset), size, !is_load));
}

Flow emit_immediate_offset_transfer(const Instruction& in, u32 size) {
    // The field counts units of the access size: 31 means 124 bytes for a word, 62 for a halfword
    // and 31 for a byte.
    return emit_offset_transfer(in, size, low_register(in, 0), low_register(in, 3), in.field(6, 5) * size);
}

// Ascending order matters, because the lowest register belongs at the lowest address.
std::vector<std::string> listed_registers(const Instruction& in) {
    std::vector<std::string> registers;
    for (u32 number = 0; number < 8; ++number) {
        if (in.flag(number)) registers.push_back(register_text(number));
    }
    return registers;
}

// LR comes last and so lands highest. With SP at 0x1000, `push {r4, r5, lr}` stores at 0xFF4,
// 0xFF8 and 0xFFC, and SP becomes 0xFF4.
Flow emit_push(const Instruction& in) {
    auto values = listed_registers(in);
    if (in.flag(8)) values.push_back(register_text(link_register));
    in.line("{{ uint32_t start = ctx->r[13] - {}u, p = start;", values.size() * 4);
    emit_span_transfer(in.out, false, values);
    in.line("ctx->r[13] = start; (void)p; }}");
    return Flow::continues;
}

Flow emit_pop(const Instruction& in) {
    const bool returns = in.flag(8);
    auto places = listed_registers(in);
    in.line("{{ uint32_t p = ctx->r[13];");
    if (returns) {
        in.line("uint32_t next;");
        // The popped PC goes to a local, so that SP can be moved before control leaves. It counts
        // in the size: `pop {r4, pc}` adds 8.
        places.emplace_back("next");
    }
    emit_span_transfer(in.out, true, places);
    in.line("ctx->r[13] += {}u;", places.size() * 4);
    if (!returns) {
        in.line("(void)p; }}");
        return Flow::continues;
    }
    in.leave("RETURN_TO_T(next); }}");
    return Flow::leaves;
}

/// Unlike ARM's, a store of the base register always stores the value from before the instruction.
Flow emit_multiple_transfer(const Instruction& in) {
    const u32 base = low_register(in, 8);
    const bool is_load = in.flag(11);
    const auto registers = listed_registers(in);
    if (registers.empty()) {
        in.line("ctx->r[{}] += 0x40u;", base);
        return Flow::continues;
    }
    // The final address is worked out before the transfer, since a load may overwrite the base.
    in.line("{{ uint32_t p = ctx->r[{}], fin = p + {}u;", base, registers.size() * 4);
    emit_span_transfer(in.out, is_load, registers);
    // A loaded base keeps the loaded value: `ldmia r0!, {r0, r1}` writes nothing back, whereas the
    // store of the same list adds 8 to r0. The write-back follows the transfer so that a store
    // sees the old base.
    if (!is_load || !in.flag(base)) in.line("ctx->r[{}] = fin;", base);
    in.line("(void)fin; }}");
    return Flow::continues;
}

Flow emit_extension(const Instruction& in) {
    const u32 d = low_register(in, 0);
    const std::string m = low_operand(in, 3);
    const bool is_unsigned = in.flag(7), is_byte = in.flag(6);
    if (is_unsigned) return assign(in, d, fmt::format("({} & {})", m, is_byte ? "0xFF" : "0xFFFF"));
    return assign(in, d, sign_extended(is_byte ? 1 : 2, m));
}

Flow emit_reversal(const Instruction& in) {
    const u32 d = low_register(in, 0);
    const std::string m = low_operand(in, 3);
    // REV, REV16 and REVSH; the value 0b10 is none of them.
    switch (in.field(6, 2)) {
    case 0b00: return assign(in, d, fmt::format("__builtin_bswap32({})", m));
    case 0b01: return assign(in, d, swapped_in_halves(m));
    case 0b11: return assign(in, d, swapped_and_extended(m));
    default: return emit_interpret(in);
    }
}

std::string from_stack_pointer(char sign, u32 words) {
    return fmt::format("ctx->r[13] {} {}", sign, hex_text(words * 4));
}

Flow emit_miscellaneous(const Instruction& in) {
    switch (in.field(8, 4)) {
    case 0b0000:
        return assign(in, stack_register, from_stack_pointer(in.flag(7) ? '-' : '+', in.field(0, 7)));
    case 0b0010: return emit_extension(in);
    case 0b0100:
    case 0b0101: return emit_push(in);
    case 0b1010: return emit_reversal(in);
    case 0b1100:
    case 0b1101: return emit_pop(in);
    case 0b0110: // CPS and SETEND
    case 0b1111: // hints
        return Flow::continues;
    default: return emit_interpret(in);
    }
}

/// PC plus the signed number in the lowest `width` bits, which counts steps of `scale` bytes.
u32 branch_target(const Instruction& in, u32 width, u32 scale) {
    // Unsigned arithmetic wraps, so backward steps work: 0xFE in 8 bits is -2, which at scale 2
    // gives the address + 4 - 4, a branch to itself.
    return in.address + 4 + static_cast<u32>(sign_extend(in.field(0, width), width)) * scale;
}

Flow emit_conditional_branch(const Instruction& in) {
    constexpr u32 undefined = 14, supervisor_call = 15;
    const u32 condition = in.field(8, 4);
    if (condition == undefined) return emit_interpret(in);
    if (condition == supervisor_call) return emit_supervisor_call(in, in.field(0, 8));
    in.line("if ({}) {{", condition_text(condition));
    emit_jump(in, branch_target(in, 8, 2));
    in.line("}}");
    // The jump stands inside the `if`, so a condition that fails falls through to the next
    // instruction.
    return Flow::continues;
}

Flow emit_long_call(const Instruction& in, u32 second) {
    // The first halfword gives the signed upper part and the second the lower. For 0xF7FF and
    // 0xFFFE that is -0x1000 + 0xFFC = -4, which cancels the 4 of PC, so the call targets itself.
    const u32 target = branch_target(in, 11, 0x1000) + bits(second, 0, 11) * 2;
    // The return address is just past the pair, with bit 0 set to come back in Thumb state.
    const u32 link = (in.address + 4) | 1;
    switch (second >> 11) {
    case 0b11111: return emit_call(in, link, target, true);
    // BLX switches to ARM code, whose instructions are aligned to words.
    case 0b11101: return emit_call(in, link, target & ~3u, false);
    default: return emit_interpret(in);
    }
}

Flow emit_register_operation_or_literal(const Instruction& in) {
    if (in.flag(11)) return write_transfer(in, {4, true}, low_register(in, 8), literal_address(in));
    return in.flag(10) ? emit_thumb_exchange(in) : emit_thumb_alu(in);
}

} // namespace

Flow emit_thumb(const Instruction& in, u16 second) {
    switch (in.field(12, 4)) {
    case 0b0000: return emit_shift(in);
    case 0b0001: return in.flag(11) ? emit_add_or_subtract(in) : emit_shift(in);
    case 0b0010:
    case 0b0011: return emit_immediate_operation(in);
    case 0b0100: return emit_register_operation_or_literal(in);
    case 0b0101: return emit_register_offset_transfer(in);
    case 0b0110: return emit_immediate_offset_transfer(in, 4);
    case 0b0111: return emit_immediate_offset_transfer(in, 1);
    case 0b1000: return emit_immediate_offset_transfer(in, 2);
    case 0b1001: return emit_offset_transfer(in, 4, low_register(in, 8), stack_register, in.field(0, 8) * 4);
    case 0b1010:
        return assign(in, low_register(in, 8),
                      in.flag(11) ? from_stack_pointer('+', in.field(0, 8)) : literal_address(in));
    case 0b1011: return emit_miscellaneous(in);
    case 0b1100: return emit_multiple_transfer(in);
    case 0b1101: return emit_conditional_branch(in);
    // With bit 11 set, here and in the default case, this is the second half of a BL or BLX pair
    // standing alone.
    case 0b1110: return in.flag(11) ? emit_interpret(in) : emit_jump(in, branch_target(in, 11, 2));
    default: return in.flag(11) ? emit_interpret(in) : emit_long_call(in, second);
    }
}

} // namespace recompiler
