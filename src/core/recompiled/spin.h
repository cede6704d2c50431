// Many titles wait by reading the clock in a loop. The detector notices such a loop in translated code and
// moves guest time over its rounds at once, but only over rounds that probes have shown to change nothing.
#pragma once

#include <memory>
#include <optional>

#include "core/recompiled/spin_loop.h"
#include "recompiler/abi/contract.h"

namespace core {

struct InstructionTrail;
struct RunLink;

/// What the trail tells of a loop.
struct SuspectedLoop {
    ThreadSlot thread = 0;
    u32 site = 0;
    size_t period = 0;

    bool operator==(const SuspectedLoop&) const = default;
};

struct SpinDetector {
    /// The detector rests until this cycle; for ever when it is switched off.
    u64 next_probe_time = 0;
    /// The last loop that turned out to be busy, and the rest that it earned. That doubles each time.
    std::optional<SuspectedLoop> failed;
    u64 back_off = 0;

    std::optional<SpinLoop> learned;
    /// The learned loop was met at another of its readings of the clock than its head.
    bool out_of_phase = false;
    /// Made for the first probe.
    std::unique_ptr<UndoJournal> journal;

    u64 skipped_cycles = 0;
    u64 skipped_rounds = 0;
};

/// A new detector, which is off without `enabled` and with MORVEK_SPIN=0.
SpinDetector spin_setting(bool enabled);

/// Whether the whole trail is one short pattern, over and over.
bool trail_repeats(const InstructionTrail& trail);

/// The code is about to read the clock at `now`. When rounds are skipped, the thread may go on in place after
/// reading it that much later.
SpinSkip spin_check(const RunLink& link, const contract::Context& context, u64 now);

} // namespace core
