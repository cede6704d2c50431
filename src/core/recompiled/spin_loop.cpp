/*
 * Proves with trial rounds in a ProbeSandbox that a loop's rounds differ only in when they begin,
 * then accounts for rounds that are never run. Learning compares three probes and keeps the round
 * they agree on; verifying sets one probe at a later time against it. Skipping is plain arithmetic
 * on the kept log and cycle count, and leaves registers and guest time alone.
 */
#include "core/recompiled/spin_loop.h"

#include <algorithm>

#include "core/recompiled/context.h"

#include "core/system.h"

namespace core {

namespace {

// Compares three successive loop heads, so a register that counts rounds or holds a clock reading
// drops out.
u16 constant_register_mask(const cpu::CpuRegisters& first, const cpu::CpuRegisters& second,
                           const cpu::CpuRegisters& third) {
    u16 mask = 0;
    for (size_t index = 0; index < first.r.size(); ++index) {
        if (first.r[index] == second.r[index] && second.r[index] == third.r[index]) mask |= 1 << index;
    }
    return mask;
}

u64 cost_of(const SvcLogEntry& call) {
    return call.svc == svc_get_tick ? get_system_tick_cycles : 0;
}

} // namespace

std::optional<SpinLoop> learn_spin_loop(System& system, CodeRegistry& registry,
                                        const cpu::CpuRegisters& start, u64 now, size_t period) {
    ProbeSandbox sandbox(system, registry);
    const auto first = sandbox.probe_run(start, now, period, std::nullopt);
    if (!first) return std::nullopt;
    const LoopRound& round = first->round;
    const u64 later = now + round.cycles;
    const auto second = sandbox.probe_run(first->end, later, period, round.mutex);
    if (!second || second->round.log != round.log || second->round.cycles != round.cycles)
        return std::nullopt;
    // Read before the undo, which lets the lone round below start without the effects of the first
    // two.
    const NetWrites written_by_both = sandbox.net_writes();
    sandbox.undo();

    // Leaving the first round out must make no difference.
    const auto alone = sandbox.probe_run(start, later, period, round.mutex);
    // With `now` 1000 and rounds of 500 cycles, this round goes from `start` at 1500 and must end
    // like the one that reached 1500 through a round at 1000.
    if (!alone || alone->round != round || alone->end != second->end) return std::nullopt;
    if (sandbox.net_writes() != written_by_both) return std::nullopt;

    return SpinLoop{.thread = *system.kernel.current,
                    .round = round,
                    .start = start,
                    .constant_registers = constant_register_mask(start, first->end, second->end),
                    .good_until = later};
}

bool verify_spin_loop(System& system, CodeRegistry& registry, const SpinLoop& loop,
                      const cpu::CpuRegisters& start, u64 time) {
    ProbeSandbox sandbox(system, registry);
    const auto probe = sandbox.probe_run(start, time, loop.round.log.size(), loop.round.mutex);
    // A probe that gives nothing counts as a round unlike the first.
    return probe && probe->round == loop.round;
}

SpinSkip skip_spin_loop(System& system, const SpinLoop& loop, u64 now, u64 rounds) {
    const LoopRound& round = loop.round;
    const u64 calls = rounds * round.log.size();
    system.diagnostics.instruction_trail.note_each(
        calls, [&](u64 call) { return round.log[call % round.log.size()].site; });

    const SvcLogEntry& last = round.log.back();
    // `rounds` must be at least 1, or the subtraction wraps; `skip_rounds` passes no fewer than 4.
    const u64 last_answer = now + (rounds - 1) * round.cycles + last.cycles + cost_of(last);
    u64& next_pass = system.clocks.next_reschedule_tick;
    next_pass = std::max(next_pass, end_of_turn(last_answer));

    // A round of 500 cycles with one clock reading of 150 has 350 instructions; four rounds give
    // 2000 cycles and 1400 instructions.
    u64 instructions = round.cycles;
    for (const SvcLogEntry& call : round.log) instructions -= cost_of(call);
    return {rounds * round.cycles, rounds * instructions, calls};
}

} // namespace core
