/*
 * Executes single instructions through the same handlers that run whole stretches. Each is wrapped
 * in a stretch of one place, so its handler returns instead of fetching a successor.
 * `step_instruction` adds the fetch, the cycle and the final r15, which the two `interpret`
 * functions leave to their caller.
 */
#include "cpu/step.h"

namespace cpu {

namespace {

template <class Set> StepEvent execute_alone(Cpu& cpu, memory::Memory& memory, Set opcode) {
    StepEvent event;
    Stretch stretch{memory, event};
    dispatch<Set>(cpu, opcode, stretch, 0);
    return event;
}

} // namespace

void interpret_arm(StepEvent& event, Cpu& cpu, memory::Memory& memory, u32 opcode) {
    event = execute_alone<Arm>(cpu, memory, opcode);
}

void interpret_thumb(StepEvent& event, Cpu& cpu, memory::Memory& memory, u16 opcode) {
    event = execute_alone<Thumb>(cpu, memory, opcode);
}

StepEvent step_instruction(Cpu& cpu, memory::Memory& memory) {
    const u32 address = cpu.r[reg_pc];
    const u32 size = cpu.cpsr.thumb ? 2 : 4;

    ++cpu.cycles;
    cpu.r[reg_pc] = address + 2 * size;
    const StepEvent event = cpu.cpsr.thumb ? execute_alone<Thumb>(cpu, memory, bus_read16(memory, address))
                                           : execute_alone<Arm>(cpu, memory, bus_read32(memory, address));
    if (!cpu.branched) {
        cpu.r[reg_pc] = address + size;
    }
    // Handlers are compiled on the assumption that the flag is clear when they start.
    cpu.branched = false;
    return event;
}

} // namespace cpu
