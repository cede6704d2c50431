// The system-call dispatcher. Arguments and results are in r0 to r5, and r15 is already past the instruction.
#pragma once

#include <set>
#include <string>

#include "base/types.h"

namespace core {

struct System;

/// What reading the clock costs, whether `dispatch_svc` or translated code answers the call.
inline constexpr u64 get_system_tick_cycles = 150;

struct SvcState {
    /// The numbers of system calls that the title made and that are not implemented.
    std::set<u32> unimplemented;
    /// The first closed sessions that the title went on using, each of which is logged once.
    std::set<u32> closed_sessions;
    /// What the title printed, a line for each call; only the last MiB or so is kept.
    std::string debug_output;
    /// How much of the output has gone to the log.
    u64 quoted_bytes = 0;
};

/// Never switches threads: a call that blocks or wakes one asks for a scheduling pass.
void dispatch_svc(System& system, u32 number);

/// Ends all threads of the title, and with them the title.
void end_process(System& system);

/// Whether system calls may be answered without leaving translated code. MORVEK_SVC_IN_PLACE=0 forbids it.
bool svc_in_place_setting();

} // namespace core
