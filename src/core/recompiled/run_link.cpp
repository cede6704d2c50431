/*
 * Keeps the clock and the cycle budget of a run of translated code in step, and decides how far
 * the code may go without the run loop. grant_budget sets the start and the limits, which the code
 * sees as levels of its remaining budget. after_recompiled_run then books the calls that the code
 * answered itself and moves the start up to the last of them. A mutex can be lent to the code by
 * delegate_mutex, and its count comes back with that booking.
 */
#include "core/recompiled/run_link.h"

#include <algorithm>

#include "base/log/log.h"
#include "base/sat.h"

#include "core/system.h"

namespace core {

namespace {

constexpr base::Log logger{"morvek_core"};

/// Whether nothing asks for the run loop, whatever the time. A profile or a trace has to see every call.
bool may_bypass_run_loop(const System& system) {
    return !system.exited && !system.faulted && !system.kernel.reschedule_requested &&
           system.kernel.current && !system.diagnostics.profile.on && !logger.enabled(base::LogLevel::trace);
}

/// The budget that is left at a time.
i32 budget_at(const contract::Context& context, u64 time) {
    // `tick_end` is the time at which the budget is used up. If it is 1000, time 900 leaves 100
    // and time 1300 gives -300.
    return base::sat<i32>(static_cast<i64>(context.tick_end - time));
}

void update_delegated_mutex(const RunLink& link, const contract::Context& context) {
    Kernel& kernel = link.system.kernel;
    // The mutex may be gone by now, and then there is nothing to update.
    if (Mutex* mutex = kernel.objects.get<Mutex>(*link.delegated_mutex)) {
        mutex->lock_count = context.holding;
        mutex->owner = context.holding != 0 ? kernel.current : std::nullopt;
    }
}

void copy_trail(const contract::Context& context, InstructionTrail& trail) {
    if (context.done != 0) {
        trail.note_each(context.done, [&](u64 call) { return context.trail[call % contract::recomp_trail]; });
    } else {
        // Code of version 7 answers only ticks, and keeps no trail of them.
        trail.note_each(context.ticks, [&](u64) { return context.tick_at; });
    }
}

} // namespace

void restart_budget(RunLink& link, contract::Context& context, u64 cycles) {
    link.start_time = link.system.cpu.cycles;
    // Both get the same clamped value, since the cycles used are the difference between them.
    link.start_budget = context.budget = base::sat<i32>(cycles);
}

void grant_budget(RunLink& link, contract::Context& context, const EventBudget& budget) {
    link.deadline = budget.deadline;
    link.target = budget.target;
    restart_budget(link, context, budget.cycles);
    // The order matters: the tick floor is worked out from the end set here.
    update_self_service_end(link);
    update_tick_floor(link, context);
}

u64 next_run_event(const RunLink& link) {
    return std::min(next_fixed_event(link.system.clocks, link.limit), link.deadline.value_or(end_of_time));
}

void update_self_service_end(RunLink& link) {
    // Empty means that the code may answer nothing itself: the tick floor becomes unreachable and
    // no mutex is delegated.
    link.self_service_end.reset();
    if (may_bypass_run_loop(link.system))
        link.self_service_end = std::min(next_run_event(link), link.system.clocks.next_reschedule_tick);
}

void update_tick_floor(const RunLink& link, contract::Context& context) {
    context.tick_end = link.start_time + link.start_budget;
    // The cost is taken off so that a clock call still fits before the end. With `tick_end` 1500,
    // an end of 1400 and a cost of 20, the floor is 120, which is time 1380.
    context.tick_floor = link.self_service_end
                             ? budget_at(context, *link.self_service_end - context.tick_cost)
                             : unreachable_floor;
}

void after_recompiled_run(RunLink& link, contract::Context& context) {
    System& system = link.system;
    // `tick_last` is the time of the last answered call, before any cost. Only a clock call adds
    // its cost to that.
    const bool tick_was_last =
        context.done == 0 || context.trail[(context.done - 1) % contract::recomp_trail] == context.tick_at;
    system.cpu.cycles = context.tick_last + (tick_was_last ? context.tick_cost : 0);

    const i32 remaining = std::max(budget_at(context, system.cpu.cycles), 0);
    // Clock calls are no instructions, so their cost is left out: a budget of 1000 with 400
    // remaining and 3 calls at 50 makes 450.
    const i64 executed = i64{link.start_budget} - remaining - i64{context.ticks} * context.tick_cost;
    link.instructions += std::max<i64>(executed, 0);
    // The next count begins at the last call, so nothing before it is counted twice.
    link.start_time = system.cpu.cycles;
    link.start_budget = remaining;
    link.answered = true;
    link.registry.answered_calls += std::max(context.ticks, context.done);

    if (link.delegated_mutex) update_delegated_mutex(link, context);
    reset_idle_watch(system, context.tick_last);
    copy_trail(context, system.diagnostics.instruction_trail);
    // Cleared only after the trail was copied, which needs them. Left as they are, the same calls
    // would be booked again next time.
    context.ticks = context.done = 0;
}

contract::Code next_code_in_place(const RunLink& link, u64 now, u32 key) {
    const System& system = link.system;
    if (!may_bypass_run_loop(system) || now >= next_run_event(link)) return nullptr;
    // A due reschedule does not end the run by itself, if the kernel lets the thread stay.
    if (now >= system.clocks.next_reschedule_tick && !system.kernel.can_stay_in_place(now)) return nullptr;
    // The cache knows nothing of mappings, so a function could be found for an address that is no
    // longer mapped.
    return system.memory.is_mapped(key) ? cached_code(link.registry, key) : nullptr;
}

u64 undisturbed_until(const System& system) {
    const Kernel& kernel = system.kernel;
    return std::min(kernel.current_thread()->slice_start + time_slice_cycles + 1,
                    kernel.next_timer_deadline().value_or(end_of_time));
}

bool delegate_mutex(RunLink& link, contract::Context& context, Handle handle) {
    const Kernel& kernel = link.system.kernel;
    // An end is set only while there is a current thread, which undisturbed_until relies on.
    if (!link.self_service_end || kernel.idle) return false;
    const std::optional<ObjectId> id = kernel.handles.find(handle);
    const Mutex* mutex = id ? kernel.objects.get<Mutex>(*id) : nullptr;
    if (!mutex || (mutex->owner && mutex->owner != kernel.current)) return false;
    if (!kernel.runs_undisturbed(link.system.cpu.cycles) || kernel.pick_ready_thread(*id)) return false;

    link.delegated_mutex = id;
    context.held = handle;
    // Not 0 if the current thread holds the mutex already. The code counts on from there, and
    // update_delegated_mutex writes the result back.
    context.holding = mutex->lock_count;
    context.held_floor = budget_at(context, std::min(*link.self_service_end, undisturbed_until(link.system)));
    return true;
}

} // namespace core
