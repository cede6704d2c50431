// The scheduling pass: who wakes, who runs next, and the switch itself.
#include <algorithm>
#include <utility>

#include "core/kernel/kernel.h"
#include "core/kernel/results.h"
#include "core/system.h"

namespace core {

namespace {

bool slice_used_up(const ThreadRecord& thread, u64 now) {
    return now > thread.slice_start && now - thread.slice_start > time_slice_cycles;
}

/// Begins a new time slice if the thread is due one, and says whether it was.
bool start_fresh_slice(ThreadRecord& thread, u64 now) {
    if (!std::exchange(thread.fresh_slice, false)) return false;
    thread.slice_start = now;
    return true;
}

/// Ends the sleeps and waits whose time is up, in the order of their deadlines.
void end_late_waits(Kernel& kernel, u64 now) {
    const auto deadline_of = [](const ThreadRecord& thread) {
        return thread.blocked() ? thread.deadline.value_or(end_of_time) : end_of_time;
    };
    if (now < kernel.next_deadline().value_or(end_of_time)) return;
    while (true) {
        ThreadRecord& thread = *std::ranges::min_element(kernel.threads, {}, deadline_of);
        if (now < deadline_of(thread)) return;
        if (thread.state != ThreadState::sleeping) {
            kernel.end_wait(thread.slot, WaitTimedOut{});
        } else {
            kernel.clear_wait(thread.slot);
            thread.state = ThreadState::ready;
        }
    }
}

/// The console's processors run side by side, but here a single one runs the threads of all, so priorities
/// count only among threads of the same processor. The title's own processor comes first, except in the last
/// turn of a round. The others share that turn, and the time that the title's own does not use.
ThreadRecord* first_for_turn(Kernel& kernel, u64 turn, u64 round) {
    constexpr u32 processors = 4;
    const u32 own_place = turn % round == round - 1 ? processors + 1 : 0;
    return kernel.first_in_line([&](const ThreadRecord& thread) {
        if (!thread.runnable()) return unranked;
        const u32 processor = kernel.processor_of(thread);
        const u32 place = processor == kernel.own_processor()
                              ? own_place
                              : 1 + static_cast<u32>((processor + turn / round) % processors);
        return place << 8 | thread.urgency;
    });
}

/// A thread that has used up its time slice gets no new one until it blocks. Until then it gives way on every
/// second pass.
ThreadRecord& share_the_processor(Kernel& kernel, ThreadRecord& picked, u64 now) {
    if (start_fresh_slice(picked, now) || !slice_used_up(picked, now)) return picked;
    ThreadRecord* other = kernel.first_in_line([&](const ThreadRecord& thread) {
        const bool counts = thread.runnable() && &thread != &picked &&
                            kernel.processor_of(thread) == kernel.processor_of(picked);
        return counts ? thread.urgency : unranked;
    });
    if (!other) return picked;
    kernel.rotation_toggle = !kernel.rotation_toggle;
    if (!kernel.rotation_toggle) return picked;
    start_fresh_slice(*other, now);
    return *other;
}

ThreadRecord* next_thread(Kernel& kernel, u64 now, u64 round) {
    ThreadRecord* thread = kernel.current_thread();
    const bool alone = thread && thread->runnable() && !kernel.other_thread_ready();
    if (!alone) thread = first_for_turn(kernel, now / reschedule_period, round);
    return thread ? &share_the_processor(kernel, *thread, now) : nullptr;
}

void switch_out(ThreadRecord& thread, const cpu::Cpu& cpu) {
    thread.context = {cpu.r, cpu.cpsr, cpu.vfp, cpu.fpscr, cpu.fpexc, cpu.tpidruro};
    if (thread.state == ThreadState::running) thread.state = ThreadState::ready;
}

void switch_in(const ThreadContext& context, cpu::Cpu& cpu) {
    cpu.r = context.r;
    cpu.cpsr = context.cpsr;
    cpu.vfp = context.vfp;
    cpu.fpscr = context.fpscr;
    cpu.fpexc = context.fpexc;
    cpu.tpidruro = context.tls_register;
    cpu.exclusive.reset();
}

void complete_wait(ThreadRecord& thread, cpu::Cpu& cpu) {
    const auto result = std::exchange(thread.wait_result, std::nullopt);
    const auto origin = std::exchange(thread.wait_origin, std::nullopt);
    if (!result || !origin) return;
    const auto* signaled = std::get_if<WaitSignaled>(&*result);
    cpu.r[0] = (signaled ? svc_result::success : svc_result::timed_out).raw;
    if (signaled && origin == WaitOrigin::wait_many) cpu.r[1] = static_cast<u32>(signaled->position);
}

} // namespace

bool Kernel::can_stay_in_place(u64 now) const {
    return runs_undisturbed(now) && !other_thread_ready();
}

bool Kernel::runs_undisturbed(u64 now) const {
    const ThreadRecord* thread = current_thread();
    return thread && thread->state == ThreadState::running && !thread->fresh_slice &&
           !slice_used_up(*thread, now) && !thread->wait_result && !thread->wait_origin && !timer_due(now);
}

bool Kernel::pick_ready_thread(ObjectId id) const {
    const ThreadRecord* running = current_thread();
    const auto goes_first = [&](const ThreadRecord& thread) {
        return thread.runnable() && (!running || thread.urgency < running->urgency);
    };
    return has_waiter(id) || (other_thread_ready() && std::ranges::any_of(threads, goes_first));
}

bool Kernel::schedule(cpu::Cpu& cpu, u64 now, u64 round) {
    tick_timers(now);
    end_late_waits(*this, now);

    ThreadRecord* const before = current_thread();
    ThreadRecord* const next = next_thread(*this, now, round);
    idle = !next;
    if (next != before) {
        if (before) switch_out(*before, cpu);
        if (next) switch_in(next->context, cpu);
        current = next ? std::optional{next->slot} : std::nullopt;
    }
    if (next) next->state = ThreadState::running;
    return next != before;
}

void reschedule(System& system) {
    Kernel& kernel = system.kernel;
    if (system.cpu.cycles >= kernel.alarm) signal_due_gsp_interrupts(system);
    // Titles say how many percent of the second processor they want.
    const u64 round = system.apt.cpu_time_limit > 50 ? 2 : 4;
    if (kernel.schedule(system.cpu, system.cpu.cycles, round)) reset_idle_watch(system, system.cpu.cycles);
    kernel.reschedule_requested = false;
    if (ThreadRecord* thread = kernel.current_thread()) complete_wait(*thread, system.cpu);
}

} // namespace core
