// ARM data processing, and the moves to and from the status register.
#include <array>
#include <bit>

#include "recompiler/codegen/arm.h"
#include "recompiler/codegen/formulas.h"

namespace recompiler {
namespace {

// Tells which variables a formula names, so that emit_data_processing declares `a` and the
// carry-in `ci` just for the operations that read them.
enum class Inputs : u8 { second, both, both_and_carry };

// Both texts are pasted into the generated block, where `a` and `b` are the operands and `r` is
// the result.
struct Operation {
    std::string_view result;
    std::string_view flags; // C and V
    Inputs inputs = Inputs::both;
    // False for the four comparisons: they compute `r` for the flags and ignore the destination
    // field.
    bool writes = true;
};

// Indexed by bits 24-21 of the instruction, so the order of the rows is fixed by the encoding.
constexpr std::array<Operation, 16> operations = {{
    {"a & b", flags::logical},                           // AND
    {"a ^ b", flags::logical},                           // EOR
    {"a - b", flags::sub},                               // SUB
    {"b - a", flags::rsb},                               // RSB
    {"a + b", flags::add},                               // ADD
    {"a + b + ci", flags::adc, Inputs::both_and_carry},  // ADC
    {"a - b - !ci", flags::sbc, Inputs::both_and_carry}, // SBC
    {"b - a - !ci", flags::rsc, Inputs::both_and_carry}, // RSC
    {"a & b", flags::logical, Inputs::both, false},      // TST
    {"a ^ b", flags::logical, Inputs::both, false},      // TEQ
    {"a - b", flags::sub, Inputs::both, false},          // CMP
    {"a + b", flags::add, Inputs::both, false},          // CMN
    {"a | b", flags::logical},                           // ORR
    {"b", flags::logical, Inputs::second},               // MOV
    {"a & ~b", flags::logical},                          // BIC
    {"~b", flags::logical, Inputs::second},              // MVN
}};

bool has_immediate(const Instruction& in) {
    return in.flag(25);
}

bool shifts_by_register(const Instruction& in) {
    return !has_immediate(in) && in.flag(4);
}

// The upper four bits hold half the rotation. Low twelve bits of 0x4FF mean 0xFF rotated right by
// 8, which is 0xFF000000.
u32 rotated_immediate(const Instruction& in) {
    return std::rotr(in.field(0, 8), static_cast<int>(in.field(8, 4) * 2));
}

/// Declares `b`, and the shifter's carry `sc` when it is wanted.
void write_second_operand(const Instruction& in, bool wants_carry) {
    const auto shift = static_cast<Shift>(in.field(5, 2));
    if (shifts_by_register(in)) {
        // Declared whether or not the carry is wanted, because the helper takes its address. It
        // starts as the current carry.
        in.line("uint8_t sc = ctx->c;");
        in.line("uint32_t b = {}({}, {}, &sc);", shift_helper(shift), in.late_operand(in.reg(0)),
                in.late_operand(in.reg(8)));
        return;
    }
    ShiftedText second;
    if (has_immediate(in)) {
        // An immediate with a rotation of 0 leaves the carry as it was; otherwise the carry is the
        // top bit of the value, so 0xFF000000 gives 1.
        const u32 value = rotated_immediate(in);
        second = {fmt::format("0x{:08X}u", value),
                  in.field(8, 4) != 0 ? fmt::to_string(value >> 31) : "ctx->c"};
    } else {
        // shift_by_immediate gets just the kind and the amount, so its text can reach the
        // register's value only through the name `m`.
        in.line("uint32_t m = {};", in.operand(in.reg(0)));
        second = shift_by_immediate(shift, in.field(7, 5));
    }
    in.line("uint32_t b = {};", second.value);
    if (wants_carry) in.line("uint8_t sc = {};", second.carry);
}

// Expects `r` to be declared in the open block. A write to PC is a jump, so it reports that
// control leaves.
Flow write_result(const Instruction& in) {
    if (in.reg(12) != pc_register) {
        in.line("ctx->r[{}] = r;", in.reg(12));
        return Flow::continues;
    }
    // The mask drops the condition, the S bit and both register fields Rn and Rd. 0xE1A0F00E
    // becomes 0x01A0000E: a MOV from an unshifted LR, which is taken for a return.
    const bool is_mov_pc_lr = (in.opcode & 0x03E00FFF) == 0x01A0000E;
    if (is_mov_pc_lr)
        in.leave("ctx->r[15] = r & ~3u; RETURN();");
    else
        in.leave("target = r & ~3u; goto dispatch;");
    return Flow::leaves;
}

// The flags live in separate fields, so the status word is put together here. With N and C set and
// the rest clear, the result is 0xA000001F.
Flow emit_status_read(const Instruction& in) {
    if (in.reg(12) == pc_register) return emit_interpret(in);
    in.line(
        "ctx->r[{}] = ((uint32_t)ctx->n << 31) | ((uint32_t)ctx->z << 30) | ((uint32_t)ctx->c << 29) | "
        "((uint32_t)ctx->v << 28) | ((uint32_t)ctx->q << 27) | ((uint32_t)(ctx->ge & 0xF) << 16) | 0x1Fu;",
        in.reg(12));
    return Flow::continues;
}

Flow emit_status_write(const Instruction& in) {
    // Bits 19-16 choose which bytes of the status register are written. The two lower ones have no
    // translation here.
    const bool writes_control_or_extension = in.field(16, 2) != 0;
    if (writes_control_or_extension) return emit_interpret(in);
    in.line("{{");
    in.line("uint32_t value = {};",
            has_immediate(in) ? fmt::format("0x{:08X}u", rotated_immediate(in)) : in.operand(in.reg(0)));
    // Bit 19 selects the byte with the flags and bit 18 the one with the GE bits. A value of
    // 0x60000000 sets Z and C and clears N, V and Q.
    if (in.flag(19)) {
        in.line("ctx->n = value >> 31; ctx->z = (value >> 30) & 1; ctx->c = (value >> 29) & 1;");
        in.line("ctx->v = (value >> 28) & 1; ctx->q = (value >> 27) & 1;");
    }
    if (in.flag(18)) in.line("ctx->ge = (value >> 16) & 0xF;");
    in.line("}}");
    return Flow::continues;
}

} // namespace

Flow emit_data_processing(const Instruction& in) {
    const Operation& operation = operations[in.field(21, 4)];
    const bool sets_flags = in.flag(20);
    // With the S bit, a write to PC also restores the saved status register. Comparisons are left
    // out because they write no register.
    const bool returns_from_exception = sets_flags && operation.writes && in.reg(12) == pc_register;
    if (returns_from_exception) return emit_interpret(in);

    // The braces keep `a`, `b` and `r` from clashing with those of the next instruction.
    in.line("{{");
    // Just the logical operations take C from the shifter; the arithmetic ones derive it from
    // their operands.
    write_second_operand(in, sets_flags && operation.flags == flags::logical);
    if (operation.inputs != Inputs::second)
        in.line("uint32_t a = {};",
                shifts_by_register(in) ? in.late_operand(in.reg(16)) : in.operand(in.reg(16)));
    // Copied before the flag statements, which may assign the carry that the formulas still need.
    if (operation.inputs == Inputs::both_and_carry) in.line("uint8_t ci = ctx->c;");
    in.line("uint32_t r = {};", operation.result);
    if (sets_flags) {
        in.line("{}", flags::sign_and_zero);
        in.line("{}", operation.flags);
    }
    const Flow flow = operation.writes ? write_result(in) : Flow::continues;
    in.line("}}");
    return flow;
}

Flow emit_msr(const Instruction& in) {
    // Bit 22 selects the saved status register, which is left to the interpreter. Bit 21 then
    // tells a write from a read.
    const bool saved_status = in.flag(22);
    if (saved_status) return emit_interpret(in);
    return in.flag(21) ? emit_status_write(in) : emit_status_read(in);
}

} // namespace recompiler
