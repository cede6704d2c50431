// The host's record of one run of translated code. The code has no clock: it counts a budget down, one for
// each instruction. The host turns that into guest time, and grants a new budget after each system call that
// it answers without ending the run. The code answers the cheapest calls itself, and the host catches up with
// those at its next callback.
//
// A run of the only thread, from cycle 1000, with a scheduling pass due at 8192 and the frame's end at 20000:
//
//     cycle  budget
//      1000   19000  grant_budget: start_time 1000, start_budget 19000, self_service_end 8192
//      1040   18960  the code reads the clock. This place is new, so host_svc answers, notes it in `tick_at`
//      1190   18810  and, the reading having cost 150, restarts the budget: start_time 1190
//      1200   18800  the code reads the clock there again, answers itself and takes 150 off the budget
//      8100   11900  this reading would end after 8192, so it goes to host_svc. settle_answers catches up;
//      8250   11750  the pass would change nothing and is left out: self_service_end 16442
//     19997       3  the next block has five instructions: the run ends
#pragma once

#include <algorithm>
#include <optional>

#include "core/kernel/object.h"
#include "core/recompiled/context.h"
#include "core/run_loop.h"

namespace core {

struct RunLink : HostLink {
    /// The caller's bound on guest time, as given to `run_slice`.
    std::optional<u64> limit;
    /// The cycle at which a blocked thread may wake.
    std::optional<u64> deadline;
    /// The cycle at which the budget runs out.
    u64 target = 0;

    /// The cycle and the size of the latest grant: guest time is `start_time + start_budget - budget`.
    u64 start_time = 0;
    i32 start_budget = 0;
    /// Instructions that ran before the latest grant.
    u64 instructions = 0;
    /// Instructions of the whole run that were interpreted for lack of code.
    u64 interpreted = 0;
    /// A system call has been answered within this run.
    bool answered = false;

    /// The code may answer system calls itself before this cycle; nothing when it may not at all.
    std::optional<u64> self_service_end;
    /// The code must bring its next reading of the clock to the host, so that the spin detector sees it.
    bool host_wants_tick = false;
    /// The mutex that the code locks and unlocks by itself, counting in `Context::holding`. The kernel's
    /// record of it is out of date until `settle_answers`.
    std::optional<ObjectId> delegated_mutex;

    /// What the run loop has to handle. It ends the run.
    cpu::StepEvent event;
    /// A system call was dispatched after which this thread cannot go straight on. It ends the run.
    bool stop = false;
};

inline u64 cycles_since_grant(const RunLink& link, const contract::Context& context) {
    return static_cast<u64>(std::max(link.start_budget - std::max(context.budget, 0), 0));
}

/// Gives the code a budget of `cycles`, counted from the processor's present cycle.
void restart_budget(RunLink& link, contract::Context& context, u64 cycles);

/// Restarts the budget and works out every bound of the run afresh, for when the kernel may have changed.
void grant_budget(RunLink& link, contract::Context& context, const EventBudget& budget);

/// The first cycle at which the run must be over, whether or not another thread is ready.
u64 next_run_event(const RunLink& link);

/// Sets `self_service_end` to the next event or scheduling pass.
void update_self_service_end(RunLink& link);

/// Tells the code which cycle its budget stands for, and down to which budget it may read the clock itself.
void update_tick_floor(const RunLink& link, contract::Context& context);

/// Brings guest time, the trail and the delegated mutex up to the last call that the code answered itself.
void after_recompiled_run(RunLink& link, contract::Context& context);

/// Catches up with the calls that the code has answered itself, if there were any.
inline void settle_answers(RunLink& link, contract::Context& context) {
    if (context.ticks != 0 || context.done != 0) after_recompiled_run(link, context);
}

/// The code at `key`, if the run loop would do nothing at cycle `now` but enter it for the current thread.
contract::Code next_code_in_place(const RunLink& link, u64 now, u32 key);

/// The first cycle at which the current thread's time slice is over, or a timer is due.
u64 undisturbed_until(const System& system);

/// Lets the code lock and unlock the mutex by itself, at `wait_at` and `release_at`, provided that no other
/// thread could tell. Says whether it did.
bool delegate_mutex(RunLink& link, contract::Context& context, Handle handle);

/// From now on the code brings its calls on the delegated mutex to the host again.
inline void take_mutex_back(RunLink& link, contract::Context& context) {
    link.delegated_mutex.reset();
    context.held_floor = unreachable_floor;
}

/// The callback for system calls (svc_in_place.cpp).
void host_svc(contract::Context* context, u32 number);

} // namespace core
