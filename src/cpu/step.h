// Fetching and executing guest code: one instruction, or a burst of them, stretch by stretch. The caller
// installs the watch hooks around either and handles the event. Both leave r15 at the next instruction, also
// after an `Undefined` or a `Breakpoint`, and `branched` clear.
#pragma once

#include <algorithm>

#include "cpu/cpu.h"
#include "cpu/dispatch.h"
#include "cpu/trail.h"
#include "memory/memory.h"

namespace cpu {

/// Charges one cycle, fetches the instruction at r15 and executes it. An unmapped fetch gives the opcode 0.
StepEvent step_instruction(Cpu& cpu, memory::Memory& memory);

struct BurstResult {
    /// Instructions executed, the one that raised the event included. `cycles` has grown by as many.
    u64 steps = 0;
    StepEvent event;
};

/// For `run_burst`, when there is no address at which it has to stop.
inline constexpr auto anywhere = [](u32) { return max_stretch_length; };

/// How many instructions in a row start within `bytes` bytes of the address `key`, which has the Thumb state
/// in bit 0.
constexpr u32 steps_within(u32 key, u32 bytes) {
    return static_cast<u32>(bit(key, 0) ? (u64{bytes} + 1) / 2 : (u64{bytes} + 3) / 4);
}

/// Runs at most `most` instructions from r15, which is aligned and lies in `page`, and says how many ran.
template <class Set>
[[gnu::always_inline]] inline u32 run_stretch(Cpu& cpu, Stretch& stretch, const u8* page, u32 most) {
    constexpr u32 size = sizeof(Set);
    const u32 start = cpu.r[reg_pc];
    const u32 offset = start & memory::page_offset_mask;
    stretch.last = std::min(most, (memory::page_size - offset) / size) - 1;
    stretch.code = page + offset;
    stretch.address = start;
    stretch.trail_count = static_cast<u32>(stretch.trail->count);

    const u32 steps = static_cast<u32>(run_from<Set>(cpu, stretch, 0) + 1);
    stretch.trail->count += steps;
    if (!cpu.branched) [[unlikely]] {
        cpu.r[reg_pc] = start + steps * size;
    }
    cpu.branched = false;
    return steps;
}

/// Does what up to `max_steps` calls of `step_instruction` do, only faster, and notes each in the trail. It
/// ends early after an event, and before an instruction whose page is unmapped or whose reach is 0.
///
/// `reach(u32 key) -> u32` gets an address, with the Thumb state in bit 0, and says how many instructions in
/// a row may run from there before it is asked again: `max_stretch_length` at most. It is also asked after
/// every branch. `cycles` is not up to date while it runs.
template <class Reach>
inline BurstResult run_burst(Cpu& cpu, memory::Memory& memory, InstructionTrail& trail, u64 max_steps,
                             Reach reach) {
    const u64 first_cycle = cpu.cycles;
    u8* const* const pages = memory.fast_read.data();
    BurstResult result;
    Stretch stretch{.memory = memory, .event = result.event, .trail = &trail};
    u64 steps_left = max_steps;
    while (steps_left != 0 && !result.event) {
        const u32 pc = cpu.r[reg_pc];
        const bool thumb = cpu.cpsr.thumb;
        const u8* const page = pages[pc >> memory::page_bits];
        if (!page && !memory.is_mapped(pc)) [[unlikely]] {
            break;
        }
        const u32 most = static_cast<u32>(std::min<u64>(reach(pc | u32{thumb}), steps_left));
        if (most == 0) break;

        if (page && thumb && pc % sizeof(Thumb) == 0) {
            steps_left -= run_stretch<Thumb>(cpu, stretch, page, most);
        } else if (page && pc % sizeof(Arm) == 0) [[likely]] {
            steps_left -= run_stretch<Arm>(cpu, stretch, page, most);
        } else {
            trail.note(pc | u32{thumb});
            result.event = step_instruction(cpu, memory);
            --steps_left;
        }
    }
    result.steps = max_steps - steps_left;
    cpu.cycles = first_cycle + result.steps;
    return result;
}

} // namespace cpu
