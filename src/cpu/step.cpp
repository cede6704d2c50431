#include "cpu/step.h"

namespace cpu {

void interpret_arm(StepEvent& event, Cpu& cpu, memory::Memory& memory, u32 opcode) {
    event = {};
    dispatch_arm(cpu, opcode, memory, event);
}

void interpret_thumb(StepEvent& event, Cpu& cpu, memory::Memory& memory, u16 opcode) {
    event = {};
    dispatch_thumb(cpu, opcode, memory, event);
}

StepEvent step_instruction(Cpu& cpu, memory::Memory& memory) {
    const u32 address = cpu.r[reg_pc];
    const u32 size = cpu.cpsr.thumb ? 2 : 4;
    StepEvent event;

    ++cpu.cycles;
    cpu.r[reg_pc] = address + 2 * size;
    if (cpu.cpsr.thumb) {
        dispatch_thumb(cpu, bus_read16(memory, address), memory, event);
    } else {
        dispatch_arm(cpu, bus_read32(memory, address), memory, event);
    }
    if (!cpu.branched) {
        cpu.r[reg_pc] = address + size;
    }
    cpu.branched = false;
    return event;
}

} // namespace cpu
