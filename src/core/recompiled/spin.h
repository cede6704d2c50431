// Many titles wait by reading the clock in a loop. The detector notices such a loop in translated code and
// moves guest time over its rounds at once, but only over rounds that change nothing. It finds that out by
// probes: trial runs of a round whose every effect is taken back (probe.h).
#pragma once

#include <memory>
#include <optional>

#include "core/recompiled/spin_loop.h"
#include "cpu/trail.h"
#include "recompiler/abi/contract.h"

namespace core {

struct RunLink;

/// A loop as the trail of recent system calls shows it.
struct SuspectedLoop {
    ThreadSlot thread = 0;
    /// The address after the reading of the clock that is taken for the loop's head, odd for Thumb.
    u32 site = 0;
    /// System calls in a round.
    size_t period = 0;

    bool operator==(const SuspectedLoop&) const = default;
};

struct SpinDetector {
    /// No loop is examined before this cycle, which never comes when the detector is switched off.
    u64 next_probe_time = 0;
    /// The last loop whose rounds turned out to change something.
    std::optional<SuspectedLoop> failed;
    /// The pause after that finding. It doubles each time that this loop fails again.
    u64 back_off = 0;

    /// The last loop whose rounds were shown to change nothing.
    std::optional<SpinLoop> learned;
    /// The learned loop reads the clock at several places, and was last met at one that is not its head.
    bool out_of_phase = false;
    /// Takes back what a probe has written. Made when the first one runs.
    std::unique_ptr<UndoJournal> journal;

    u64 skipped_cycles = 0;
    u64 skipped_rounds = 0;
};

/// A new detector, which is off without `enabled` and with MORVEK_SPIN=0.
SpinDetector spin_setting(bool enabled);

/// Whether the whole trail is one short pattern, over and over.
bool trail_repeats(const cpu::InstructionTrail& trail);

/// Call when translated code is about to read the clock at `now`. Gives what was skipped, often nothing; the
/// reading then takes place that many cycles later, and the thread can go on without the run loop.
SpinSkip spin_check(const RunLink& link, const contract::Context& context, u64 now);

} // namespace core
