// Skips the guest time in which nothing can happen: when no thread can run, and when the only one that can is
// in an idle loop. The idle watch finds such loops in interpreted code: it takes a snapshot of the registers,
// records what is written, and waits for the thread to come back to the same instruction with nothing
// changed. A title cannot tell that time was skipped: everything happens at the same cycles as otherwise.
#pragma once

#include <optional>

#include "core/kernel/object.h"
#include "cpu/cpu.h"

namespace core {

struct System;

struct IdleSnapshot {
    /// The registers at the instruction that is taken for the head of a loop.
    cpu::CpuRegisters registers;
    /// When the snapshot was taken.
    u64 cycle = 0;
    ThreadSlot thread = 0;
    /// Instructions interpreted since the watch began.
    u32 steps = 0;
    /// The first round of a loop often differs from the others, so the registers are taken twice.
    bool retaken = false;
    /// The loop asks the kernel whether its wait is over, so any timer may end it.
    bool polls = false;
};

struct IdleWatch {
    /// No snapshot is taken before this cycle, which never comes when the watch is switched off.
    u64 next_check = 0;
    /// The pause after a watch that found no idle loop. It doubles with each such watch in a row.
    u64 back_off = 0;
    /// Cycles skipped so far.
    u64 skipped = 0;
    /// Present while a loop is watched; the memory records writes for as long.
    std::optional<IdleSnapshot> snapshot;
};

/// Looks at the current thread before one of its instructions is interpreted, and may skip time first.
void watch_for_idle_loop(System& system, std::optional<u64> limit);

/// Instructions before this cycle may run without `watch_for_idle_loop`, as long as they are counted in the
/// snapshot's `steps` and none of them is the head of the watched loop.
u64 next_idle_check(const IdleWatch& watch, u64 now);

/// Ends the watch, because something has happened that the loop might notice. Watching slows the interpreter
/// down, so a watch that had lasted long counts as one that found no idle loop.
void drop_idle_snapshot(System& system);

/// Lets no watch begin soon after `now`: what follows a system call, a thread switch or translated code is
/// hardly an idle loop.
void postpone_idle_check(IdleWatch& watch, u64 now);

/// Ends the watch and postpones the next one.
void reset_idle_watch(System& system, u64 now);

/// Call this after the guest's time or memory was replaced, as by a saved state. It forgets all that the idle
/// watch and the spin detector have learned, and sets their next checks by the new time.
void forget_waiting_loops(System& system);

/// Moves the clock to the next moment at which a thread may become ready.
void skip_time_without_thread(System& system, std::optional<u64> limit);

} // namespace core
