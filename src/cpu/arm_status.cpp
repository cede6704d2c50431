// MRS, MSR and CPS.
#include "cpu/alu.h"
#include "cpu/arm.h"

namespace cpu {

namespace {

constexpr u32 flags_field = 0xFF000000;
constexpr u32 thumb_bit = 1u << 5;
/// A, I and F stand at the same bits in the status word and in CPS.
constexpr u32 interrupt_mask_bits = 0b111u << 6;

/// Bits 19-16 of MSR choose the bytes of the status word that it writes.
u32 written_bits(u32 opcode) {
    u32 mask = 0;
    for (u32 byte = 0; byte < 4; ++byte) {
        if (bit(opcode, 16 + byte)) {
            mask |= 0xFFu << 8 * byte;
        }
    }
    return mask & ~thumb_bit;
}

Psr with_bits(const Psr& psr, u32 value, u32 mask) {
    return unpack_psr((pack_psr(psr) & ~mask) | (value & mask));
}

} // namespace

void arm_read_status(Cpu& cpu, u32 opcode) {
    write_register(cpu, register_at(opcode, 12), pack_psr(bit(opcode, 22) ? cpu.spsr : cpu.cpsr));
}

// The hints (NOP, YIELD, WFE, WFI, SEV) are MSR with no field chosen.
void arm_write_status(Cpu& cpu, u32 opcode) {
    const u32 value =
        bit(opcode, 25) ? rotated_immediate(opcode, false).value : cpu.r[register_at(opcode, 0)];
    const u32 mask = written_bits(opcode);
    if (bit(opcode, 22)) {
        cpu.spsr = with_bits(cpu.spsr, value, mask);
        return;
    }
    const Psr status = with_bits(cpu.cpsr, value, cpu.cpsr.mode == Mode::User ? mask & flags_field : mask);
    switch_mode(cpu, status.mode);
    cpu.cpsr = status;
}

// SETEND shares the encoding and has neither bit 19 nor bit 17.
void arm_change_processor_state(Cpu& cpu, u32 opcode) {
    if (cpu.cpsr.mode == Mode::User) {
        return;
    }
    if (bit(opcode, 19)) {
        const bool disables = bit(opcode, 18);
        cpu.cpsr = with_bits(cpu.cpsr, disables ? interrupt_mask_bits : 0, opcode & interrupt_mask_bits);
    }
    if (bit(opcode, 17)) {
        switch_mode(cpu, mode_from_number(opcode));
    }
}

} // namespace cpu
