// ARM data processing. There is one function for each operation and form of the second operand, so that
// none of them decides at run time what the decode table has already decided.
#pragma once

#include "cpu/alu.h"

namespace cpu {

enum class Operand : u8 { immediate, shifted_by_immediate, shifted_by_register };

template <Operand form, Shift kind> inline Shifted second_operand(const Cpu& cpu, u32 opcode) {
    const u32 rm = register_at(opcode, 0);
    if constexpr (form == Operand::immediate) {
        return rotated_immediate(opcode, cpu.cpsr.c);
    } else if constexpr (form == Operand::shifted_by_immediate) {
        return shift_by_immediate<kind>(cpu.r[rm], bits(opcode, 7, 5), cpu.cpsr.c);
    } else {
        const u32 amount = read_register_late(cpu, register_at(opcode, 8)) & 0xFF;
        return shift<kind>(read_register_late(cpu, rm), amount, cpu.cpsr.c);
    }
}

[[gnu::noinline]] inline void return_from_exception(Cpu& cpu, u32 target) {
    restore_cpsr(cpu);
    branch_in_current_state(cpu, target);
}

template <AluOp op, bool sets_flags, Operand form, Shift kind>
void arm_data_processing(Cpu& cpu, u32 opcode) {
    const u32 rn = register_at(opcode, 16);
    const u32 rd = register_at(opcode, 12);
    const u32 first = form == Operand::shifted_by_register ? read_register_late(cpu, rn) : cpu.r[rn];
    const u32 result = alu<op, sets_flags>(cpu.cpsr, first, second_operand<form, kind>(cpu, opcode));
    if constexpr (writes_result(op)) {
        if (sets_flags && rd == reg_pc) [[unlikely]] {
            return_from_exception(cpu, result);
        } else {
            write_register(cpu, rd, result);
        }
    }
}

} // namespace cpu
