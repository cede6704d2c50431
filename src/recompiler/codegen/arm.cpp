/*
 * Sorts 32-bit ARM instructions into kinds and hands each to the emitter that writes its C. Bits
 * 27-25 pick a group, and the helpers narrow it down by further bits, often relying on what their
 * caller has ruled out. What has no translation here goes to `emit_interpret`. The returned `Flow`
 * says how execution leaves the instruction. Neither entry point looks at the condition field, so
 * the caller has to choose between them.
 */
#include "recompiler/codegen/arm.h"

namespace recompiler {
namespace {

bool matches(const Instruction& in, u32 mask, u32 pattern) {
    return (in.opcode & mask) == pattern;
}

/// The encodings of compares and tests that would set no flags belong to other instructions.
bool is_miscellaneous(const Instruction& in) {
    return in.field(23, 2) == 0b10 && !in.flag(20);
}

/// Coprocessors 10 and 11.
bool is_vfp(const Instruction& in) {
    // Bits 11-9 are tested without bit 8, the one in which 1010 and 1011 differ.
    return in.field(9, 3) == 0b101;
}

u32 branch_target(const Instruction& in) {
    // The program counter reads 8 ahead, and the offset counts words. A field of 0xFFFFFE is -2,
    // so the branch goes to its own address.
    return in.address + 8 + static_cast<u32>(sign_extend(in.field(0, 24), 24)) * 4;
}

Flow emit_miscellaneous(const Instruction& in) {
    // Bit 4 is clear here, as `emit_arm_memory` sends words with both bits set elsewhere.
    if (in.flag(7)) return emit_halfword_multiply(in);
    const u32 op = in.field(21, 2);
    switch (in.field(4, 3)) {
    case 0b000: return emit_msr(in);
    case 0b001: return op == 0b11 ? emit_count_leading_zeros(in) : emit_exchange(in, in.reg(0), false);
    case 0b011: return emit_exchange(in, in.reg(0), true);
    case 0b101: return emit_saturating_arithmetic(in);
    default: return emit_interpret(in);
    }
}

/// Words whose bits 27-25 are clear: operations on registers, with multiplies and the rarer transfers among
/// them.
Flow emit_arm_memory(const Instruction& in) {
    if (!in.flag(7) || !in.flag(4))
        return is_miscellaneous(in) ? emit_miscellaneous(in) : emit_data_processing(in);
    // Bits 7 and 4 are both set from here on. Bits 6-5 have to be tested first, since bits 24 and
    // 23 tell multiplies, exclusives and swaps apart only when those are zero.
    if (in.field(5, 2) != 0) return emit_halfword_transfer(in);
    if (!in.flag(24)) return emit_multiply(in);
    return in.flag(23) ? emit_exclusive(in) : emit_swap(in);
}

Flow emit_immediate_operation(const Instruction& in) {
    if (!is_miscellaneous(in)) return emit_data_processing(in);
    if (!in.flag(21)) return emit_interpret(in);
    // With no field of the status register selected, the word writes nothing and is a hint.
    const bool is_hint = in.field(16, 4) == 0;
    return is_hint ? Flow::continues : emit_msr(in);
}

Flow emit_branch(const Instruction& in) {
    return in.flag(24) ? emit_call(in, in.address + 4, branch_target(in), false)
                       : emit_jump(in, branch_target(in));
}

/// Coprocessor 15. Barriers and the data cache mean nothing here; the instruction cache is left to the host.
Flow emit_system_control(const Instruction& in) {
    const bool reads_thread_id = matches(in, 0x0EFF0FFF, 0x0E1D0F70);
    // A read into the program counter is no plain register write, so it falls through to the
    // interpreter.
    if (reads_thread_id && in.reg(12) != pc_register) {
        in.line("ctx->r[{}] = ctx->tls;", in.reg(12));
        return Flow::continues;
    }
    // The mask leaves bits 3-0 open, and these then tell which cache is meant.
    const bool maintains_cache = matches(in, 0x0EFF0F10, 0x0E070F10);
    const u32 cache = in.field(0, 4);
    const bool instruction_cache = cache == 5 || cache == 7 || cache == 13;
    return maintains_cache && !instruction_cache ? Flow::continues : emit_interpret(in);
}

Flow emit_coprocessor_operation(const Instruction& in) {
    if (!is_vfp(in)) return emit_system_control(in);
    return in.flag(4) ? emit_vfp_system(in) : emit_vfp_data_processing(in);
}

} // namespace

Flow emit_arm(const Instruction& in) {
    switch (in.field(25, 3)) {
    case 0b000: return emit_arm_memory(in);
    case 0b001: return emit_immediate_operation(in);
    case 0b010: return emit_word_transfer(in);
    // Bit 4 is clear in a transfer with a register offset, which frees the words that have it set
    // for media instructions.
    case 0b011: return in.flag(4) ? emit_media(in) : emit_word_transfer(in);
    case 0b100: return emit_block_transfer(in);
    case 0b101: return emit_branch(in);
    case 0b110: return is_vfp(in) ? emit_vfp_transfer(in) : emit_interpret(in);
    default: return in.flag(24) ? emit_supervisor_call(in, in.field(0, 24)) : emit_coprocessor_operation(in);
    }
}

Flow emit_arm_unconditional(const Instruction& in) {
    // This call switches to Thumb, where code is aligned to 2 bytes, so bit 24 adds a halfword to
    // the target.
    if (in.field(25, 3) == 0b101)
        return emit_call(in, in.address + 4, branch_target(in) + in.field(24, 1) * 2, true);
    // Has to come before the test below, which this word would also pass, leaving the exclusive
    // mark set.
    if (matches(in, 0xFFF000F0, 0xF5700010)) {
        in.line("ctx->exclusive = 0;");
        return Flow::continues;
    }
    const bool is_preload_or_barrier = in.field(26, 2) == 0b01;
    return is_preload_or_barrier ? Flow::continues : emit_interpret(in);
}

} // namespace recompiler
