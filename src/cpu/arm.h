// The ARM instructions that are plain functions, each of which decodes the rest of its opcode itself. The
// frequent instructions are templates, in the other `arm_*.h` files.
#pragma once

#include "cpu/cpu.h"

namespace cpu {

// arm_multiply.cpp
void arm_multiply(Cpu& cpu, u32 opcode);
void arm_multiply_long(Cpu& cpu, u32 opcode);
void arm_multiply_add_add_long(Cpu& cpu, u32 opcode);
void arm_halfword_multiply(Cpu& cpu, u32 opcode);
void arm_saturating_add_sub(Cpu& cpu, u32 opcode);

// arm_status.cpp
void arm_read_status(Cpu& cpu, u32 opcode);
void arm_write_status(Cpu& cpu, u32 opcode);
void arm_change_processor_state(Cpu& cpu, u32 opcode);

// arm_exclusive.cpp
void arm_swap(Cpu& cpu, u32 opcode, memory::Memory& memory);
void arm_load_exclusive(Cpu& cpu, u32 opcode, memory::Memory& memory, StepEvent& event);
void arm_store_exclusive(Cpu& cpu, u32 opcode, memory::Memory& memory, StepEvent& event);

// arm_media.cpp
void arm_parallel_add_sub(Cpu& cpu, u32 opcode, StepEvent& event);
void arm_pack_saturate_reverse(Cpu& cpu, u32 opcode, StepEvent& event);
void arm_signed_multiply_dual(Cpu& cpu, u32 opcode, StepEvent& event);
void arm_sum_absolute_differences(Cpu& cpu, u32 opcode);

// cp15.cpp: MRC and MCR of every coprocessor.
void coprocessor_transfer(Cpu& cpu, u32 opcode);

} // namespace cpu
