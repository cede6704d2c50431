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
        memory.map_physical(code, fcram_base, page_size, permission::read_write, MemoryState::Code);
        memory.map_physical(data, fcram_base + page_size, page_size, permission::read_write,
                            MemoryState::Private);
        for (u32 index = 0; index < page_size / 4; ++index) write_word(memory, data, index, data_word(index));
        std::copy(registers.begin(), registers.end(), cpu.r.begin());
    }

    /// Each executes one instruction that lies at `code`.
    StepEvent arm(u32 opcode) { return execute(opcode, false); }
    StepEvent thumb(u16 opcode) { return execute(opcode, true); }

    u32 word(u32 index) { return read_word(memory, data, index); }

    Cpu cpu;
    Memory memory;

private:
    StepEvent execute(u32 opcode, bool is_thumb) {
        bus_write32(memory, code, opcode);
        cpu.r[reg_pc] = code;
        cpu.cpsr.thumb = is_thumb;
        return step_instruction(cpu, memory);
    }
};
