// Skips the guest time in which nothing can happen: when no thread can run, and when the only one that can
// keeps coming back to one instruction with the same registers and the same memory.
#pragma once

#include <optional>

#include "core/kernel/object.h"
#include "cpu/cpu.h"

namespace core {

struct System;

struct IdleSnapshot {
    /// As at the head of the suspected loop.
    cpu::CpuRegisters registers;
    ThreadSlot thread = 0;
    u32 steps = 0;
    /// The first round of a loop often differs from the others, so the registers are taken twice.
    bool retaken = false;
};

struct IdleWatch {
    /// The watch rests until this cycle; for ever when it is switched off.
    u64 next_check = 0;
    /// Grows with every loop that turned out to be busy.
    u64 back_off = 0;
    u64 skipped = 0;
    /// While there is one, the memory records what is written.
    std::optional<IdleSnapshot> snapshot;
};

/// Looks at the current thread before one of its instructions is interpreted. True when it skipped time
/// instead; the instruction must not run then.
bool watch_for_idle_loop(System& system, std::optional<u64> limit);

/// The instructions before this cycle need no look, as long as they are counted in the snapshot's `steps`
/// and none of them is at the head of its loop.
u64 next_idle_check(const IdleWatch& watch, u64 now);

/// Something has happened that the loop under watch might notice.
void drop_idle_snapshot(System& system);

/// The same after translated code has run or a call was answered for it; a new hint is due then, too.
void reset_idle_watch(System& system);

/// For whoever replaces the guest's time or memory, as a saved state does: afterwards, this forgets all that
/// the idle watch and the spin detector believed, and sets their next checks by the new time.
void forget_waiting_loops(System& system);

/// After a system call or a thread switch at that cycle, the next instructions are hardly an idle loop.
void postpone_idle_check(IdleWatch& watch, u64 now);

/// Moves the clock to the next moment at which a thread may become ready.
void skip_time_without_thread(System& system, std::optional<u64> limit);

} // namespace core
