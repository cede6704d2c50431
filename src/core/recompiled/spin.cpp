#include "core/recompiled/spin.h"

#include <algorithm>

#include "base/environment.h"
#include "core/recompiled/run_link.h"

#include "core/system.h"

namespace core {

namespace {

constexpr size_t max_period = 16;
constexpr u64 least_back_off = 0x2000;
constexpr u64 max_back_off = 0x200000;
/// These count rounds. Running fewer is quicker than skipping them, looking at the loop at all, or searching
/// on.
constexpr u64 least_skip = 4;
constexpr u64 least_worth_a_look = 6;
constexpr u64 search_precision = 16;

/// Age 1 is the newest.
u32 entry_of_age(const InstructionTrail& trail, size_t age) {
    return trail.entries[(trail.count - age) % InstructionTrail::length];
}

bool repeats_with(const InstructionTrail& trail, size_t period) {
    for (size_t age = 1; age + period <= InstructionTrail::length; ++age) {
        if (entry_of_age(trail, age) != entry_of_age(trail, age + period)) return false;
    }
    return true;
}

/// The length of the pattern that fills the trail, if `site` would continue it.
std::optional<size_t> find_period(const InstructionTrail& trail, u32 site) {
    for (size_t period = 1; period <= max_period; ++period) {
        if (entry_of_age(trail, period) == site && repeats_with(trail, period)) return period;
    }
    return std::nullopt;
}

/// At which of the loop's calls the thread is now, if the suspect is that loop.
std::optional<size_t> phase_in(const SpinLoop& loop, const SuspectedLoop& suspect,
                               const InstructionTrail& trail) {
    const std::vector<SvcLogEntry>& log = loop.round.log;
    const size_t period = suspect.period;
    if (loop.thread != suspect.thread || log.size() != period) return std::nullopt;
    for (size_t phase = 0; phase < period; ++phase) {
        size_t same = 0;
        while (same < period && entry_of_age(trail, period - same) == log[(phase + same) % period].site)
            ++same;
        if (same == period) return phase;
    }
    return std::nullopt;
}

bool is_same_wait(const SpinLoop& loop, const cpu::CpuRegisters& start) {
    for (u32 index = 0; index < start.r.size(); ++index) {
        if (bit(loop.constant_registers, index) && start.r[index] != loop.start.r[index]) return false;
    }
    return start.cpsr.thumb == loop.start.cpsr.thumb;
}

u64 rounds_between(const SpinLoop& loop, u64 from, u64 to) {
    return to > from ? (to - from) / loop.round.cycles : 0;
}

u64 one_less(u64 count) {
    return count > 0 ? count - 1 : 0;
}

/// A thread at the head of a suspected loop, which nothing will disturb before `quiet_until`.
struct Check {
    const RunLink& link;
    SpinDetector& spin;
    SuspectedLoop suspect;
    cpu::CpuRegisters start;
    u64 now;
    u64 quiet_until;

    /// When the reading of the clock is over.
    u64 after_call() const { return now + get_system_tick_cycles; }
};

void back_off(const Check& check) {
    SpinDetector& spin = check.spin;
    spin.back_off = spin.failed == check.suspect ? std::min(2 * spin.back_off, max_back_off) : least_back_off;
    spin.failed = check.suspect;
    spin.next_probe_time = check.now + spin.back_off;
}

/// Whether the learned loop is now the one that the thread is in, and worth skipping.
bool recognize_or_learn(const Check& check) {
    SpinDetector& spin = check.spin;
    System& system = check.link.system;
    if (spin.learned) {
        if (rounds_between(*spin.learned, check.after_call(), check.quiet_until) < least_worth_a_look) {
            spin.next_probe_time = check.quiet_until;
            return false;
        }
        const auto phase = phase_in(*spin.learned, check.suspect, system.diagnostics.instruction_trail);
        if (phase && *phase != 0) {
            spin.out_of_phase = true;
            return false;
        }
        if (phase && is_same_wait(*spin.learned, check.start)) return true;
    }
    spin.learned = learn_spin_loop(system, check.link.registry, check.start, check.now, check.suspect.period);
    if (!spin.learned) back_off(check);
    return spin.learned.has_value();
}

/// How many of the wanted rounds can be left out: the one after them must still be like the first. A wait
/// that is over stays over, so its end is found by halving.
u64 provable_rounds(const Check& check, SpinLoop& loop, u64 wanted) {
    const auto beginning_of = [&](u64 round) { return check.now + round * loop.round.cycles; };
    const auto repeats = [&](u64 round) {
        return verify_spin_loop(check.link.system, check.link.registry, loop, check.start,
                                beginning_of(round));
    };
    if (loop.bad_from && check.now >= *loop.bad_from) {
        loop.bad_from.reset();
        loop.good_until = 0;
    }
    const u64 known = loop.good_until >= check.now ? rounds_between(loop, check.now, loop.good_until) + 1 : 0;
    if (wanted < known) return wanted;
    if (loop.bad_from) return one_less(known);
    if (repeats(wanted)) {
        loop.good_until = beginning_of(wanted);
        return wanted;
    }

    u64 good = known, bad = wanted;
    while (good + search_precision < bad) {
        const u64 middle = good + (bad - good) / 2;
        if (repeats(middle)) {
            good = middle + 1;
        } else {
            bad = middle;
        }
    }
    if (good > 0) loop.good_until = std::max(loop.good_until, beginning_of(good - 1));
    loop.bad_from = beginning_of(bad);
    return one_less(good);
}

SpinSkip skip_rounds(const Check& check, SpinLoop& loop) {
    SpinDetector& spin = check.spin;
    u64 rounds = one_less(rounds_between(loop, check.after_call() + 1, check.quiet_until));
    if (rounds >= least_skip) rounds = provable_rounds(check, loop, rounds);

    const u64 resumption = check.after_call() + rounds * loop.round.cycles;
    if (rounds < least_skip || !next_code_in_place(check.link, resumption, check.suspect.site)) {
        const u64 end = std::max(loop.bad_from.value_or(end_of_time), check.now + loop.round.cycles);
        spin.next_probe_time = std::min(check.quiet_until, end);
        return {};
    }
    if (spin.failed == check.suspect) {
        spin.failed.reset();
        spin.back_off = 0;
    }
    const SpinSkip skip = skip_spin_loop(check.link.system, loop, check.now, rounds);
    spin.skipped_cycles += skip.cycles;
    spin.skipped_rounds += rounds;
    return skip;
}

} // namespace

SpinDetector spin_setting(bool enabled) {
    const bool on = enabled && base::environment_variable("MORVEK_SPIN") != "0";
    return {.next_probe_time = on ? 0 : end_of_time};
}

bool trail_repeats(const InstructionTrail& trail) {
    for (size_t period = 1; period <= max_period; ++period) {
        if (repeats_with(trail, period)) return true;
    }
    return false;
}

SpinSkip spin_check(const RunLink& link, const contract::Context& context, u64 now) {
    System& system = link.system;
    const u32 site = key_of(context);
    const std::optional<size_t> period = find_period(system.diagnostics.instruction_trail, site);
    // A probe needs the write recorder, which the idle watch may be using.
    if (!period || system.memory.recorder.on()) return {};
    const u64 after_call = now + get_system_tick_cycles;
    if (!next_code_in_place(link, after_call, site) || !system.kernel.can_stay_in_place(after_call))
        return {};

    Check check{.link = link,
                .spin = system.recompiled.spin,
                .suspect = {*system.kernel.current, site, *period},
                .start = system.cpu,
                .now = now,
                .quiet_until = std::min(undisturbed_until(system), next_run_event(link))};
    store_registers(context, check.start);
    return recognize_or_learn(check) ? skip_rounds(check, *check.spin.learned) : SpinSkip{};
}

} // namespace core
