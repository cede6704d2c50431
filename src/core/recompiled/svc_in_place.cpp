// System calls that do not end a run of translated code. Those that waiting titles make all the time are
// answered here; the others go through the dispatcher, and the code goes on if its thread does. Either way
// the clock, the trail and the scheduler are left as the run loop would have left them.
#include <algorithm>
#include <array>
#include <utility>

#include "core/kernel/calls.h"
#include "core/kernel/results.h"
#include "core/recompiled/run_link.h"
#include "core/watch_hooks.h"

#include "core/system.h"

namespace core {

namespace {

constexpr u32 first_version_with_mutex = 8;
constexpr u32 max_handles_in_place = 8;

/// The system calls after which a run may go on, by number. The others map memory, start or end threads, or
/// ask a service, which may even change the code.
constexpr auto stays_in_place = [] {
    constexpr std::pair<u32, u32> ranges[] = {
        {0x02, 0x02}, // memory queries
        {0x0A, 0x0C}, // sleep and priorities
        {0x11, 0x11}, // the processor's number
        {0x13, 0x1D}, // mutexes, semaphores, events and timers
        {0x21, 0x25}, // arbiters, closing and waits
        {0x27, 0x28}, // duplicates and the clock
        {0x2A, 0x2B}, // facts about system and process
        {0x35, 0x35}, // the process's id
        {0x37, 0x3A}, // the thread's id and resource limits
        {0x3D, 0x3D}, // debug text
        {0x54, 0x56}, // calls that do nothing
    };
    std::array<bool, std::end(ranges)[-1].second + 1> table{};
    for (const auto& [first, last] : ranges) std::fill(&table[first], &table[last] + 1, true);
    return table;
}();

struct Call {
    RunLink& link;
    contract::Context& context;
    System& system;
    u32 number;
    /// The key of the code after the call.
    u32 site;
    u64 now;

    bool may_continue_at(u64 time) const { return next_code_in_place(link, time, site) != nullptr; }
};

void count_answer(RunLink& link) {
    link.answered = true;
    ++link.registry.answered_calls;
}

/// Lets the code go on after a quick answer, which took until `time`.
void continue_at(const Call& call, u64 time) {
    System& system = call.system;
    RunLink& link = call.link;
    system.cpu.cycles = time;
    reset_idle_watch(system, time);
    system.diagnostics.instruction_trail.note(call.site);
    restart_budget(link, call.context, link.target > time ? link.target - time : 1);
    count_answer(link);

    // The scheduling pass that is due would only change what follows here.
    const bool pass_due = time >= system.clocks.next_reschedule_tick;
    if (pass_due) {
        system.clocks.next_reschedule_tick = end_of_turn(time);
        system.kernel.idle = false;
        update_self_service_end(link);
    }
    const bool tick_was_wanted = call.number == svc_get_tick && std::exchange(link.host_wants_tick, false);
    if (pass_due || tick_was_wanted || call.context.tick_end != time + link.start_budget)
        update_tick_floor(link, call.context);
}

void ask_for_next_tick(const Call& call) {
    call.context.tick_floor = unreachable_floor;
    call.link.host_wants_tick = true;
}

/// Makes sure that a loop of mutex calls and ticks is examined, which happens at a tick. Without this, the
/// loop might always reach `self_service_end` at a mutex call, and the host would never see its ticks.
void look_out_for_loop(const Call& call) {
    const System& system = call.system;
    if (system.cpu.cycles >= system.recompiled.spin.next_probe_time &&
        trail_repeats(system.diagnostics.instruction_trail))
        ask_for_next_tick(call);
}

bool delegate_after(const Call& call, Handle handle) {
    return call.link.registry.code.abi >= first_version_with_mutex &&
           delegate_mutex(call.link, call.context, handle);
}

bool answer_tick(Call& call, bool had_mutex) {
    contract::Context& context = call.context;
    RunLink& link = call.link;
    SpinDetector& spin = call.system.recompiled.spin;
    if (call.now >= spin.next_probe_time) {
        const SpinSkip skip = spin_check(link, context, call.now);
        call.now += skip.cycles;
        link.instructions += skip.instructions;
        link.registry.answered_calls += skip.calls;
    }
    if (!call.may_continue_at(call.now + get_system_tick_cycles)) return false;

    context.r[0] = static_cast<u32>(call.now);
    context.r[1] = static_cast<u32>(call.now >> 32);
    continue_at(call, call.now + get_system_tick_cycles);
    link.registry.sites.tick = context.tick_at = call.site;
    if (had_mutex) delegate_mutex(link, context, context.held);
    if (std::exchange(spin.out_of_phase, false)) ask_for_next_tick(call);
    return true;
}

bool answer_release(const Call& call) {
    Kernel& kernel = call.system.kernel;
    const Handle handle = call.context.r[0];
    if (!call.may_continue_at(call.now)) return false;
    const std::optional<ObjectId> id = kernel.handles.find(handle);
    Mutex* mutex = id ? kernel.objects.get<Mutex>(*id) : nullptr;
    if (!mutex || !mutex->owner || mutex->owner != kernel.current) return false;

    if (mutex->lock_count > 1) {
        --mutex->lock_count;
    } else {
        // A thread that waits for the mutex gets it at once, which takes a scheduling pass.
        if (!kernel.runs_undisturbed(call.now) || kernel.pick_ready_thread(*id)) return false;
        mutex->lock_count = 0;
        mutex->owner.reset();
        kernel.idle = false;
    }
    call.context.r[0] = 0;
    continue_at(call, call.now);
    if (delegate_after(call, handle)) call.link.registry.sites.release = call.context.release_at = call.site;
    look_out_for_loop(call);
    return true;
}

bool answer_with(const Call& call, ResultCode result) {
    call.context.r[0] = result.raw;
    continue_at(call, call.now);
    return true;
}

/// A sleep of no time, with nobody to yield to.
bool answer_yield(const Call& call) {
    Kernel& kernel = call.system.kernel;
    if ((call.context.r[0] | call.context.r[1]) != 0 || kernel.other_thread_ready()) return false;
    if (!call.may_continue_at(call.now)) return false;
    kernel.current_thread()->slice_start = call.now;
    return answer_with(call, svc_result::success);
}

/// A wait for one object that gives up at once, since its time-out is 0 or there is no such object.
bool answer_poll(const Call& call) {
    Kernel& kernel = call.system.kernel;
    const contract::Context& context = call.context;
    const std::optional<ObjectId> id = kernel.resolve_handle(context.r[0]);
    if (id && ((context.r[2] | context.r[3]) != 0 || kernel.object_signaled(*id, *kernel.current)))
        return false;
    if (!call.may_continue_at(call.now) || kernel.timer_due(call.now)) return false;
    return answer_with(call, id ? svc_result::timed_out : refuse_wait(context.r[0]));
}

bool answer_wait(const Call& call) {
    Kernel& kernel = call.system.kernel;
    contract::Context& context = call.context;
    const u32 count = context.r[2];
    if (count == 0 || count > max_handles_in_place) return false;
    if (!call.may_continue_at(call.now) || kernel.timer_due(call.now)) return false;

    std::array<ObjectId, max_handles_in_place> ids;
    std::optional<Handle> handle;
    for (u32 index = 0; index < count; ++index) {
        handle = peek_word(call.system.memory, context.r[1] + 4 * index);
        const std::optional<ObjectId> id = handle ? kernel.handles.find(*handle) : std::nullopt;
        if (!id) return false;
        ids[index] = *id;
    }
    const auto position = kernel.try_acquire({ids.data(), count}, context.r[3] != 0, *kernel.current);
    if (!position) return (context.r[0] | context.r[4]) == 0 && answer_with(call, svc_result::timed_out);

    context.r[0] = 0;
    context.r[1] = *position;
    continue_at(call, call.now);
    if (count == 1 && delegate_after(call, *handle))
        call.link.registry.sites.wait = context.wait_at = call.site;
    look_out_for_loop(call);
    return true;
}

/// Does what the run loop does between a call and the next run. Gives nothing unless the calling thread can
/// go on at once.
std::optional<EventBudget> budget_after_dispatch(const Call& call, std::optional<ThreadSlot> caller) {
    System& system = call.system;
    const Kernel& kernel = system.kernel;
    tick_scheduler(system);
    if (system.exited || system.faulted) return std::nullopt;
    if (system.cpu.cycles >= next_fixed_event(system.clocks, call.link.limit)) return std::nullopt;
    if (kernel.reschedule_requested || !kernel.current) reschedule(system);

    if (!caller || kernel.current != caller || key_of(system.cpu) != call.site) return std::nullopt;
    if (!system.memory.is_mapped(call.site) || !cached_code(call.link.registry, call.site))
        return std::nullopt;
    note_step(system, call.site);
    return next_event_budget(system, call.link.limit);
}

void dispatch_in_place(const Call& call) {
    System& system = call.system;
    RunLink& link = call.link;
    contract::Context& context = call.context;
    store_registers(context, system.cpu);
    system.cpu.cycles = call.now;
    reset_idle_watch(system, call.now);

    const std::optional<ThreadSlot> caller = system.kernel.current;
    remove_watch_hooks(system);
    dispatch_svc(system, call.number);
    const std::optional<EventBudget> budget = budget_after_dispatch(call, caller);
    load_registers(context, system.cpu);

    if (budget) {
        install_watch_hooks(system);
        grant_budget(link, context, *budget);
        count_answer(link);
    } else {
        restart_budget(link, context, 0);
        link.stop = true;
        context.exit = contract::EXIT_UNWIND;
    }
}

bool answer_quickly(Call& call, bool had_mutex) {
    switch (call.number) {
    case svc_get_tick: return answer_tick(call, had_mutex);
    case svc_release_mutex: return answer_release(call);
    case svc_sleep: return answer_yield(call);
    case svc_wait_one: return answer_poll(call);
    case svc_wait_many: return answer_wait(call);
    default: return false;
    }
}

} // namespace

void host_svc(contract::Context* context, u32 number) {
    RunLink& link = link_of<RunLink>(context);
    settle_answers(link, *context);
    const bool had_mutex = link.delegated_mutex.has_value();
    take_mutex_back(link, *context);

    if (!link.registry.answers_in_place || number >= stays_in_place.size() || !stays_in_place[number]) {
        context->svc = number;
        context->exit = contract::EXIT_SVC;
        return;
    }
    const u64 elapsed = cycles_since_grant(link, *context);
    link.instructions += elapsed;
    Call call{link, *context, link.system, number, key_of(*context), link.start_time + elapsed};
    if (!answer_quickly(call, had_mutex)) dispatch_in_place(call);
}

} // namespace core
