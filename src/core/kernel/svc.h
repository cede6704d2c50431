// The system-call dispatcher. Arguments and results are in r0 to r5, and r15 is already past the instruction.
#pragma once

#include <set>
#include <string>

#include "base/types.h"

namespace core {

struct System;

/// What reading the clock costs, whoever answers the call.
inline constexpr u64 get_system_tick_cycles = 150;

struct SvcState {
    /// The numbers that the title called and that nothing answers.
    std::set<u32> unimplemented;
    /// The first closed sessions that the title went on using, each of which is logged once.
    std::set<u32> closed_sessions;
    /// What the title printed, a line for each call; only the last MiB or so is kept.
    std::string debug_output;
    /// How much of that has gone to the log.
    u64 quoted_bytes = 0;
};

/// Never switches threads: a call that blocks or wakes one asks for a scheduling pass.
void dispatch_svc(System& system, u32 number);

/// Nothing of the title runs any more.
void end_process(System& system);

/// Whether translated code may have calls answered without leaving it: unless MORVEK_SVC_IN_PLACE is "0".
bool svc_in_place_setting();

} // namespace core
