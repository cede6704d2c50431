// A processor with a page of code and a page of data, for tests of single instructions.
#pragma once

#include <initializer_list>

#include "cpu/step.h"

struct Machine {
    static constexpr u32 code = 0x00100000;
    /// Word number i of this page starts as `data_word(i)`.
    static constexpr u32 data = 0x00200000;
    static constexpr u32 data_word(u32 index) { return 0xD0000003 + (index << 8); }

    /// The values go to r0 and upwards.
    Machine(std::initializer_list<u32> registers = {}) {
        memory.map_physical(code, memory::fcram_base, memory::page_size, memory::permission::read_write,
                            memory::MemoryState::Code);
        memory.map_physical(data, memory::fcram_base + memory::page_size, memory::page_size,
                            memory::permission::read_write, memory::MemoryState::Private);
        for (u32 index = 0; index < memory::page_size / 4; ++index)
            write_word(memory, data, index, data_word(index));
        std::copy(registers.begin(), registers.end(), cpu.r.begin());
    }

    /// Each executes one instruction that lies at `code`.
    cpu::StepEvent arm(u32 opcode) { return execute(opcode, false); }
    cpu::StepEvent thumb(u16 opcode) { return execute(opcode, true); }

    u32 word(u32 index) { return read_word(memory, data, index); }

    cpu::Cpu cpu;
    memory::Memory memory;

private:
    cpu::StepEvent execute(u32 opcode, bool is_thumb) {
        bus_write32(memory, code, opcode);
        cpu.r[cpu::reg_pc] = code;
        cpu.cpsr.thumb = is_thumb;
        return step_instruction(cpu, memory);
    }
};
