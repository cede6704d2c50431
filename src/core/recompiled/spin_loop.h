// A loop in which a thread only waits for the clock: how it is proved to be one, and what going round it many
// times would have left behind.
#pragma once

#include "core/recompiled/probe.h"

namespace core {

/// The state at the loop's head depends on nothing but the time, so a round can begin at any later time.
struct SpinLoop {
    ThreadSlot thread = 0;
    LoopRound round;
    /// The registers at the loop's head, when it was learned.
    cpu::CpuRegisters start;
    /// A bit for each register that the rounds leave alone. Their values tell this wait from the next.
    u16 constant_registers = 0;

    /// Rounds that begin up to this time are known to be like the first.
    u64 good_until = 0;
    /// When a search has found a round that is not like the first: the time at which it begins.
    std::optional<u64> bad_from;
};

struct SpinSkip {
    u64 cycles = 0;
    /// The cycles less the cost of the calls.
    u64 instructions = 0;
    u64 calls = 0;
};

/// `start` has just made the call that reads `now`, and a round has `period` system calls.
std::optional<SpinLoop> learn_spin_loop(System& system, CodeRegistry& registry,
                                        const cpu::CpuRegisters& start, u64 now, size_t period);

/// Whether the round that begins at `time` is like the first.
bool verify_spin_loop(System& system, CodeRegistry& registry, const SpinLoop& loop,
                      const cpu::CpuRegisters& start, u64 time);

/// Leaves the trail and the scheduler's clock as that many rounds from `now` would. The caller moves the
/// time.
SpinSkip skip_spin_loop(System& system, const SpinLoop& loop, u64 now, u64 rounds);

} // namespace core
