// ARM multiplies, and the saturating additions, which the architecture got together with the halfword
// multiplies.
#include <limits>

#include "cpu/alu.h"
#include "cpu/arm.h"

namespace cpu {

namespace {

// Carries out the multiplies by collecting the operands once, computing in a type wide enough for
// the exact value and then wrapping, splitting or saturating it. MultiplyOperands copies the
// register values before anything is written, so a destination may also be a source. Long results
// go through read_long and write_long, which take the register pair from the opcode. The
// saturating additions read their own operands, as their fields differ.
struct MultiplyOperands {
    MultiplyOperands(const Cpu& cpu, u32 opcode)
        : rd(register_at(opcode, 16)), m(cpu.r[register_at(opcode, 0)]), s(cpu.r[register_at(opcode, 8)]),
          addend(cpu.r[register_at(opcode, 12)]), accumulates(bit(opcode, 21)), sets_flags(bit(opcode, 20)) {}

    u32 rd;
    u32 m;
    u32 s;
    u32 addend;
    bool accumulates;
    bool sets_flags;
};

i32 saturate_to_word(Psr& psr, i64 value) {
    return saturate(psr, value, std::numeric_limits<i32>::min(), std::numeric_limits<i32>::max());
}

} // namespace

// MUL, MLA
void arm_multiply(Cpu& cpu, u32 opcode) {
    const MultiplyOperands x(cpu, opcode);
    // The low 32 bits are the same for signed and unsigned operands, so one multiplication serves
    // both.
    const u32 result = x.m * x.s + (x.accumulates ? x.addend : 0);
    if (x.sets_flags) {
        set_nz(cpu.cpsr, result);
    }
    write_register(cpu, x.rd, result);
}

// UMULL, UMLAL, SMULL, SMLAL
void arm_multiply_long(Cpu& cpu, u32 opcode) {
    const MultiplyOperands x(cpu, opcode);
    const bool is_signed = bit(opcode, 22);
    // The operands are widened before multiplying, or the upper word would be lost. 0xFFFFFFFF
    // times 2 is -2 when signed and 0x1FFFFFFFE when unsigned.
    const u64 product =
        is_signed ? static_cast<u64>(i64{static_cast<i32>(x.m)} * static_cast<i32>(x.s)) : u64{x.m} * x.s;
    const u64 result = product + (x.accumulates ? read_long(cpu, opcode) : 0);
    if (x.sets_flags) {
        // N is bit 63, and Z needs all 64 bits to be zero. C and V are not touched.
        cpu.cpsr.n = result >> 63 != 0;
        cpu.cpsr.z = result == 0;
    }
    write_long(cpu, opcode, result);
}

// UMAAL
void arm_multiply_add_add_long(Cpu& cpu, u32 opcode) {
    const MultiplyOperands x(cpu, opcode);
    // This cannot overflow: the largest product plus two addends of 2^32 - 1 is exactly 2^64 - 1.
    write_long(cpu, opcode, u64{x.m} * x.s + x.addend + cpu.r[x.rd]);
}

void arm_halfword_multiply(Cpu& cpu, u32 opcode) {
    const MultiplyOperands x(cpu, opcode);
    const i64 y = signed_half(x.s, bit(opcode, 6));
    // Bits 5 and 6 choose the halves of the two operands; a set bit means the top half.
    const i64 product = signed_half(x.m, bit(opcode, 5)) * y;
    const i32 addend = static_cast<i32>(x.addend);
    switch (bits(opcode, 21, 2)) {
    case 0b00: // SMLAxy
        return write_register(cpu, x.rd, wrap_setting_q(cpu.cpsr, product + addend));
    case 0b01: { // SMULWy, SMLAWy
        // The product of a word and a half has up to 48 bits, and the shift drops the lowest 16.
        // Bit 5 does not choose a half here but tells SMULWy, which has no addend, from SMLAWy.
        const i64 wide_product = static_cast<i32>(x.m) * y >> 16;
        return write_register(cpu, x.rd,
                              wrap_setting_q(cpu.cpsr, wide_product + (bit(opcode, 5) ? 0 : addend)));
    }
    case 0b10: // SMLALxy
        return write_long(cpu, opcode, read_long(cpu, opcode) + static_cast<u64>(product));
    default: // SMULxy
        // A product of two halves is at most 2^30, so it fits and Q is not involved.
        return write_register(cpu, x.rd, static_cast<u32>(product));
    }
}

// QADD, QSUB, QDADD, QDSUB
void arm_saturating_add_sub(Cpu& cpu, u32 opcode) {
    const bool doubles = bit(opcode, 22);
    const bool subtracts = bit(opcode, 21);
    const i64 m = static_cast<i32>(cpu.r[register_at(opcode, 0)]);
    const i64 n = static_cast<i32>(cpu.r[register_at(opcode, 16)]);
    // Doubling saturates by itself, before the addition. With n = 0x60000000 the operand becomes
    // 0x7FFFFFFF, and QDSUB from m = 0x7FFFFFFF gives 0 although a step saturated.
    const i64 operand = doubles ? saturate_to_word(cpu.cpsr, 2 * n) : n;
    const i32 result = saturate_to_word(cpu.cpsr, subtracts ? m - operand : m + operand);
    write_register(cpu, register_at(opcode, 12), static_cast<u32>(result));
}

} // namespace cpu
