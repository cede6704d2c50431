// Runs the console: a frame is one call, and a frame is made of slices in which periodic services run,
// threads are switched and the title's code executes. Times are in cycles.
#pragma once

#include <optional>

#include "core/guest_time.h"

namespace core {

struct System;

/// The time between two rounds of the services that work without being asked.
inline constexpr u64 service_period = 0x140000;
/// Threads take turns of this length, counted from cycle 0. Each turn ends with a scheduling pass, unless
/// that would change nothing.
inline constexpr u64 reschedule_period = 8192;
constexpr u64 end_of_turn(u64 now) {
    return (now / reschedule_period + 1) * reschedule_period;
}

struct RunClocks {
    /// The console's time at cycle 0, in local milliseconds since 1900.
    u64 clock_base_ms = 0;
    u64 frame_count = 0;
    u64 next_frame_end = frame_cycles;
    u64 next_service_time = service_period;
    u64 next_reschedule_tick = reschedule_period;
    u64 interpreted_instructions = 0;
    u64 recompiled_instructions = 0;
};

/// Anything but `running` means that the title is over.
enum class StepOutcome : u8 { running, exited, faulted };

/// Runs to the end of the frame, unless the title ends first. The frame's input must be in `hid.input`.
StepOutcome run_frame(System& system);

/// Runs until something needs attention, with the same effects as if instructions ran one at a time. Neither
/// instructions nor skipped time go past the limit.
StepOutcome run_slice(System& system, std::optional<u64> limit);

/// Asks for a scheduling pass when a turn is over or a thread is due to wake.
void tick_scheduler(System& system);

/// The end of the frame, the next round of the services or the limit, whichever comes first.
u64 next_fixed_event(const RunClocks& clocks, std::optional<u64> limit);

/// How far translated code may run before the run loop has to look again.
struct EventBudget {
    u64 target = 0;
    /// The distance from now to the target, but at least 1.
    u64 cycles = 0;
    /// When a blocked thread may wake, even if that is after the target.
    std::optional<u64> deadline;
};

/// Nothing when a blocked thread is due already; then this has asked for a scheduling pass.
std::optional<EventBudget> next_event_budget(System& system, std::optional<u64> limit);

/// The computer's time as the console counts it: local milliseconds since 1900.
u64 host_time_ms();

} // namespace core
