// The host's record of one run of translated code, and the rules by which the code's budget stands for guest
// time. A run is made of stretches: each system call that is answered without ending it begins a new one.
#pragma once

#include <algorithm>
#include <optional>

#include "core/kernel/object.h"
#include "core/recompiled/context.h"
#include "core/run_loop.h"

namespace core {

struct RunLink : HostLink {
    std::optional<u64> limit;
    /// When a blocked thread may wake.
    std::optional<u64> deadline;
    /// Where the budget ends.
    u64 target = 0;

    /// The guest's time is `start_time + start_budget - budget`.
    u64 start_time = 0;
    i32 start_budget = 0;
    /// Those of the earlier stretches.
    u64 instructions = 0;
    /// There was an earlier stretch.
    bool answered = false;

    /// Up to where the code may answer calls itself; nothing when it may not at all.
    std::optional<u64> horizon;
    /// The next reading of the clock goes to the host nevertheless, which wants to look at the loop.
    bool tick_withdrawn = false;
    /// The code takes and releases it by itself, until the next callback.
    std::optional<ObjectId> lent_mutex;

    /// Either ends the run.
    cpu::StepEvent event;
    bool stop = false;
};

inline u64 cycles_in_stretch(const RunLink& link, const contract::Context& context) {
    return static_cast<u64>(std::max(link.start_budget - std::max(context.budget, 0), 0));
}

/// Begins a stretch at the processor's cycle, with that many to run.
void begin_stretch(RunLink& link, contract::Context& context, u64 cycles);

/// The same, after anything may have changed.
void grant_budget(RunLink& link, contract::Context& context, const EventBudget& budget);

/// The first time at which the run must be over, whether or not another thread is ready.
u64 next_run_event(const RunLink& link);

void update_horizon(RunLink& link);

/// Tells the code the time, and how far it may read the clock itself.
void update_tick_floor(const RunLink& link, contract::Context& context);

/// Brings time, trail and the lent mutex up to the last call that the code answered itself.
void after_recompiled_run(RunLink& link, contract::Context& context);

inline void settle_answers(RunLink& link, contract::Context& context) {
    if (context.ticks != 0 || context.done != 0) after_recompiled_run(link, context);
}

/// The code at `key`, if the run loop would do nothing at that time but enter it for the same thread.
contract::Code next_code_in_place(const RunLink& link, u64 now, u32 key);

/// The first cycle at which the current thread's time slice is over, or a timer is due.
u64 undisturbed_until(const System& system);

/// Lets the code take and release the mutex at `wait_at` and `release_at`, if nobody could tell. Says whether
/// it did.
bool lend_mutex(RunLink& link, contract::Context& context, Handle handle);

inline void end_loan(RunLink& link, contract::Context& context) {
    link.lent_mutex.reset();
    context.held_floor = unreachable_floor;
}

/// The callback for system calls (svc_in_place.cpp).
void host_svc(contract::Context* context, u32 number);

} // namespace core
