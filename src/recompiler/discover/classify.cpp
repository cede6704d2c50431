/*
 * Decodes by testing bit patterns, from the widest instruction groups down to single forms, and
 * keeps no state. `classify_arm` and `classify_thumb` first work out the value that the
 * instruction sees in PC, from which the helpers compute targets and literal addresses. A pattern
 * that matches no rule comes out as `Plain`, except for Thumb encodings that are rejected as
 * `Undefined`. Several tests rely on earlier ones having removed look-alikes, so their order is
 * part of the decoding.
 */
#include "recompiler/discover/classify.h"

namespace recompiler {
namespace {

using enum ControlKind;

constexpr u32 sp = 13;
constexpr u32 lr = 14;
constexpr u32 pc = 15;
// In ARM code this value marks a separate set of encodings; in a Thumb conditional branch it marks
// a supervisor call.
constexpr u32 condition_never = 15;

/// The fields of an ARM word that more than one rule asks for.
struct ArmWord {
    u32 word;
    // The instruction's address plus 8, as ARM code reads PC.
    u32 pc_value;

    bool has(u32 n) const { return bit(word, n); }
    u32 group() const { return bits(word, 25, 3); }
    u32 rn() const { return bits(word, 16, 4); }
    u32 rd() const { return bits(word, 12, 4); }
    u32 rm() const { return bits(word, 0, 4); }
    bool loads() const { return has(20); }
    bool pre_indexed() const { return has(24); }
    // The offset is signed and counts words: 0xFFFFFE is -2, so the target is 8 bytes below
    // `pc_value`, the branch itself.
    u32 branch_target() const { return pc_value + sign_extend(bits(word, 0, 24), 24) * 4; }
    u32 offset_from(u32 base, u32 offset) const { return has(23) ? base + offset : base - offset; }
};

ControlClass arm_branch_register(ArmWord x) {
    const bool link = x.has(5);
    // With the link bit set, a jump through LR is a call and not a return.
    if (x.rm() == lr && !link) return {.kind = Return};
    return {.kind = BranchRegister, .link = link, .target = x.rm()};
}

ControlClass arm_single_transfer(ArmWord x) {
    const bool register_offset = x.has(25);
    // The media instructions share this space: SMMUL would pass for a load of PC.
    const bool media = register_offset && x.has(4);
    if (media || !x.loads()) return {};

    const bool reads_literal = x.rn() == pc && !register_offset && x.pre_indexed();
    // Has a meaning only when `reads_literal` holds; otherwise the low bits may name a register.
    const u32 literal = x.offset_from(x.pc_value, bits(x.word, 0, 12));
    if (x.rd() != pc) {
        if (!reads_literal) return {};
        return {.kind = LiteralLoad, .target = literal, .size = x.has(22) ? 1u : 4u};
    }
    if (reads_literal) return {.kind = LoadPcLiteral, .target = literal};
    // Requires a word load with pre-indexing, no write-back and an index shifted left by 2.
    const bool indexes_words = register_offset && (x.word & 0x01700FF0) == 0x01100100;
    if (x.rn() != sp && indexes_words) return {.kind = LoadPcTable, .target = x.rm()};
    // Post-indexing from SP is a pop. A load that leaves SP behind, or uses another base, is not
    // taken for a return.
    return {.kind = x.rn() == sp && !x.pre_indexed() ? Return : PcWrite};
}

ControlClass arm_multiple_transfer(ArmWord x) {
    // Bit 15 of the register list stands for PC, so the register's number serves as the bit's
    // number.
    if (!x.loads() || !x.has(pc)) return {};
    return {.kind = x.rn() == sp ? Return : PcWrite};
}

ControlClass arm_vfp_literal(ArmWord x) {
    return {.kind = LiteralLoad,
            .target = x.offset_from(x.pc_value & ~3u, bits(x.word, 0, 8) * 4),
            .size = x.has(8) ? 8u : 4u};
}

ControlClass arm_data_processing(ArmWord x) {
    constexpr u32 op_add = 0b0100;
    constexpr u32 op_mov = 0b1101;

    // Opcodes 8 to 11 have no destination register, so a 15 in that field does not write PC.
    const bool only_compares = bits(x.word, 23, 2) == 0b10;
    if (x.rd() != pc || only_compares) return {};
    // Must come before the next test: in an immediate operand, bits 7 and 4 belong to the
    // constant.
    if (x.has(25)) return {.kind = PcWrite};
    const bool multiply_or_halfword = x.has(7) && x.has(4);
    if (multiply_or_halfword) return {};

    const u32 op = bits(x.word, 21, 4);
    const bool shifts_left_by_2 = bits(x.word, 4, 8) == 0x10;
    if (op == op_add && x.rn() == pc && !x.has(20) && shifts_left_by_2) return {.kind = AddPcTable};
    // Twelve bits equal to 14 mean LR without a shift. A shifted LR falls through to `PcWrite`.
    if (op == op_mov && bits(x.word, 0, 12) == lr) return {.kind = Return};
    return {.kind = PcWrite};
}

ControlClass arm_unconditional(ArmWord x) {
    if (x.group() != 0b101) return {};
    // Thumb targets may lie between words, so bit 24 adds a halfword: 0x2000 becomes 0x2002.
    return {.kind = BranchExchangeImmediate, .target = x.branch_target() + (x.has(24) ? 2 : 0)};
}

ControlClass arm_conditional(ArmWord x) {
    if (x.group() == 0b101) return {.kind = Branch, .link = x.has(24), .target = x.branch_target()};
    // Must precede the data-processing rule, which would see a compare opcode here and answer
    // `Plain`.
    if ((x.word & 0x0FFFFFD0) == 0x012FFF10) return arm_branch_register(x);
    if (bits(x.word, 24, 4) == 0b1111) return {.kind = Supervisor};
    if (bits(x.word, 26, 2) == 0b01) return arm_single_transfer(x);
    if (x.group() == 0b100) return arm_multiple_transfer(x);
    if (x.rn() == pc && (x.word & 0x0F300E00) == 0x0D100A00) return arm_vfp_literal(x);
    if (bits(x.word, 26, 2) == 0b00) return arm_data_processing(x);
    return {};
}

ControlClass thumb(ControlKind kind, u32 target = 0) {
    return {.kind = kind, .target = target, .length = 2};
}

// Conditions 14 and 15 are not branches, so they replace the result. The offset counts halfwords:
// 0xFE is -2, which leads back to the instruction itself.
ControlClass thumb_conditional(u32 first, u32 pc_value) {
    const u32 condition = bits(first, 8, 4);
    ControlClass result = thumb(Branch, pc_value + sign_extend(bits(first, 0, 8), 8) * 2);
    if (condition == condition_always) result = thumb(Undefined);
    if (condition == condition_never) result = thumb(Supervisor);
    result.condition = condition;
    return result;
}

ControlClass thumb_call_pair(u32 first, u32 second, u32 pc_value) {
    // The first half carries the signed upper part. At 0x1000, the halves 0xF000 and 0xF802 give
    // 0x1004 + 0 + 4 = 0x1008.
    const u32 target = pc_value + sign_extend(bits(first, 0, 11), 11) * 4096 + bits(second, 0, 11) * 2;
    switch (second >> 11) {
    // The target is ARM code, so it is rounded down to a word.
    case 0b11101: return {.kind = BranchExchangeImmediate, .target = target & ~3u};
    case 0b11111: return {.kind = Branch, .link = true, .target = target};
    default: return thumb(Undefined);
    }
}

ControlClass thumb_other(u32 first) {
    const bool pops_pc = (first & 0xFF00) == 0xBD00;
    if (pops_pc) return thumb(Return);

    const bool exchanges = (first & 0xFF07) == 0x4700;
    if (exchanges) {
        const u32 rm = bits(first, 3, 4);
        const bool link = bit(first, 7);
        if (rm == lr && !link) return thumb(Return);
        return {.kind = BranchRegister, .link = link, .target = rm, .length = 2};
    }

    const bool high_operation_on_pc = (first & 0xFC87) == 0x4487;
    // Matches MOV with LR as the source; 0x46F7 passes both this test and the one above.
    const bool moves_lr = (first & 0x378) == 0x270;
    if (high_operation_on_pc) return thumb(moves_lr ? Return : PcWrite);
    return thumb(Plain);
}

} // namespace

ControlClass classify_arm(u32 word, u32 address) {
    const ArmWord x{word, address + 8};
    const u32 condition = word >> 28;
    ControlClass result = condition == condition_never ? arm_unconditional(x) : arm_conditional(x);
    // Set for every kind, so an unconditional encoding reports 15, not `condition_always`.
    result.condition = condition;
    return result;
}

ControlClass classify_thumb(u16 first, bool has_second, u16 second, u32 address) {
    const u32 pc_value = address + 4;
    const u32 op = first;
    switch (op >> 11) {
    case 0b01001:
        // PC is rounded down to a word first: at 0x1002 with an offset of 3, the literal is at
        // 0x1004 + 12 = 0x1010.
        return {.kind = LiteralLoad, .target = (pc_value & ~3u) + bits(op, 0, 8) * 4, .size = 4, .length = 2};
    case 0b11010:
    case 0b11011: return thumb_conditional(op, pc_value);
    case 0b11100: return thumb(Branch, pc_value + sign_extend(bits(op, 0, 11), 11) * 2);
    case 0b11110: return has_second ? thumb_call_pair(op, second, pc_value) : thumb(Undefined);
    // These are second halves of a call pair, met without their first half.
    case 0b11101:
    case 0b11111: return thumb(Undefined);
    default: return thumb_other(op);
    }
}

} // namespace recompiler
