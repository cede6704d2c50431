// Fetching and executing guest code: one instruction, or a burst of them in a tight loop. The caller installs
// the watch hooks around either and handles the event. Both leave r15 at the next instruction, also after an
// `Undefined` or a `Breakpoint`, and `branched` clear.
#pragma once

#include <cstring>
#include <type_traits>

#include "cpu/cpu.h"
#include "cpu/dispatch.h"
#include "memory/memory.h"

namespace cpu {

/// Charges one cycle, fetches the instruction at r15 and executes it. An unmapped fetch gives the opcode 0.
StepEvent step_instruction(Cpu& cpu, memory::Memory& memory);

struct BurstResult {
    /// Instructions executed, the one that raised the event included. `cycles` has grown by as many.
    u64 steps = 0;
    StepEvent event;
};

namespace burst_detail {

/// Runs code of one instruction set for as long as it can be fetched straight from the fast table.
/// Gives false when `before_step` has ended the burst.
template <class Opcode, class BeforeStep>
inline bool run_fast(Cpu& cpu, memory::Memory& memory, u64& steps_left, StepEvent& event,
                     BeforeStep& before_step) {
    constexpr bool thumb = std::is_same_v<Opcode, u16>;
    constexpr u32 size = sizeof(Opcode);
    u8* const* const pages = memory.fast_read.data();
    u32 pc = cpu.r[reg_pc];
    bool goes_on = true;

    // Branches align their targets, so no later fetch straddles a page if the first does not.
    while (steps_left != 0) {
        const u8* page = pages[pc >> memory::page_bits];
        if (page == nullptr) [[unlikely]] {
            break;
        }
        if (!before_step(pc | u32{thumb})) [[unlikely]] {
            goes_on = false;
            break;
        }
        Opcode opcode;
        std::memcpy(&opcode, page + (pc & memory::page_offset_mask), size);
        --steps_left;
        cpu.r[reg_pc] = pc + 2 * size;
        if constexpr (thumb) {
            dispatch_thumb(cpu, opcode, memory, event);
        } else {
            dispatch_arm(cpu, opcode, memory, event);
        }
        pc += size;
        if (cpu.branched) [[unlikely]] {
            cpu.branched = false;
            pc = cpu.r[reg_pc];
            if (cpu.cpsr.thumb != thumb) [[unlikely]] {
                break;
            }
        }
        if (event) [[unlikely]] {
            break;
        }
    }
    cpu.r[reg_pc] = pc;
    return goes_on;
}

} // namespace burst_detail

/// Does what up to `max_steps` calls of `step_instruction` do, only faster. It ends early after an
/// event, and before an instruction whose page is unmapped or for which `before_step` gives false.
///
/// `before_step(u32 key) -> bool` is called once before each instruction, with its address and the Thumb
/// state in bit 0. It is inlined into the loop; r15 and `cycles` are not up to date while it runs.
template <class BeforeStep>
inline BurstResult run_burst(Cpu& cpu, memory::Memory& memory, u64 max_steps, BeforeStep before_step) {
    const u64 first_cycle = cpu.cycles;
    u64 steps_left = max_steps;
    StepEvent event;
    bool goes_on = true;
    while (goes_on && steps_left != 0 && !event && memory.is_mapped(cpu.r[reg_pc])) {
        const u32 pc = cpu.r[reg_pc];
        const bool thumb = cpu.cpsr.thumb;
        const bool is_aligned = (pc & (thumb ? 1 : 3)) == 0;
        if (!is_aligned || memory.fast_read[pc >> memory::page_bits] == nullptr) [[unlikely]] {
            goes_on = before_step(pc | u32{thumb});
            if (goes_on) {
                event = step_instruction(cpu, memory);
                --steps_left;
            }
        } else if (thumb) {
            goes_on = burst_detail::run_fast<u16>(cpu, memory, steps_left, event, before_step);
        } else {
            goes_on = burst_detail::run_fast<u32>(cpu, memory, steps_left, event, before_step);
        }
    }
    const u64 steps = max_steps - steps_left;
    cpu.cycles = first_cycle + steps;
    return {steps, event};
}

} // namespace cpu
