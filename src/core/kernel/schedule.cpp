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

/// Says whether the thread had a new slice coming.
bool start_fresh_slice(ThreadRecord& thread, u64 now) {
    if (!std::exchange(thread.fresh_slice, false)) return false;
    thread.slice_start = now;
    return true;
}

void wake_if_due(Kernel& kernel, ThreadRecord& thread, u64 now) {
    if (thread.state == ThreadState::waiting) {
        if (const auto position = kernel.try_acquire(thread.waiting_on, thread.wait_all, thread.slot)) {
            return kernel.end_wait(thread.slot, WaitSignaled{*position});
        }
    }
    if (!thread.blocked() || !thread.deadline || now < *thread.deadline) return;
    if (thread.state != ThreadState::sleeping) return kernel.end_wait(thread.slot, WaitTimedOut{});
    kernel.clear_wait(thread.slot);
    thread.state = ThreadState::ready;
}

/// Most passes follow a call that concerned no other thread, and need not look at any.
void wake_due_threads(Kernel& kernel, u64 now) {
    const std::optional<ThreadOutlook>& known = kernel.known_outlook;
    if (known && known->waits_tried && now < known->next_deadline.value_or(end_of_time)) return;
    for (ThreadRecord& thread : kernel.threads) wake_if_due(kernel, thread, now);
}

void end_pulses(Kernel& kernel) {
    for (const ObjectId id : kernel.pulsed) {
        if (Event* event = kernel.objects.get<Event>(id)) event->signaled = false;
        if (Timer* timer = kernel.objects.get<Timer>(id)) timer->signaled = false;
    }
    kernel.pulsed.clear();
}

/// The running thread stays unless another is more urgent; otherwise equals take turns after it.
ThreadRecord* most_urgent_thread(Kernel& kernel) {
    ThreadRecord* best = kernel.current_thread();
    if (best && best->state != ThreadState::running) best = nullptr;
    if (best && !kernel.other_thread_ready()) return best;
    const size_t count = kernel.threads.size();
    size_t slot = kernel.current ? *kernel.current + 1 : 0;
    for (size_t visited = 0; visited < count; ++visited, ++slot) {
        ThreadRecord& thread = kernel.threads[slot < count ? slot : slot - count];
        if (thread.runnable() && (!best || thread.priority < best->priority)) best = &thread;
    }
    return best;
}

ThreadRecord* most_urgent_other_thread(Kernel& kernel, const ThreadRecord& hog) {
    ThreadRecord* best = nullptr;
    for (ThreadRecord& thread : kernel.threads) {
        if (&thread == &hog || !thread.runnable()) continue;
        if (!best || thread.priority < best->priority) best = &thread;
    }
    return best;
}

/// A thread that has used up its slice keeps it used up, and so gives way on every second pass from then on.
ThreadRecord& share_the_processor(Kernel& kernel, ThreadRecord& picked, u64 now) {
    if (start_fresh_slice(picked, now) || !slice_used_up(picked, now)) return picked;
    kernel.rotation_toggle = !kernel.rotation_toggle;
    if (!kernel.rotation_toggle || !kernel.other_thread_ready()) return picked;
    ThreadRecord* other = most_urgent_other_thread(kernel, picked);
    if (!other) return picked;
    start_fresh_slice(*other, now);
    return *other;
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
           !slice_used_up(*thread, now) && !thread->wait_result && !thread->wait_origin && pulsed.empty() &&
           !timer_due(now);
}

bool Kernel::pick_ready_thread(ObjectId id) const {
    const ThreadRecord* running = current_thread();
    const auto goes_first = [&](const ThreadRecord& thread) {
        return thread.runnable() && (!running || thread.priority < running->priority);
    };
    return has_waiter(id) || (other_thread_ready() && std::ranges::any_of(threads, goes_first));
}

bool Kernel::schedule(cpu::Cpu& cpu, u64 now) {
    fire_timers(now);
    wake_due_threads(*this, now);
    end_pulses(*this);

    ThreadRecord* const before = current_thread();
    if (before && !before->runnable()) before->fresh_slice = true;

    ThreadRecord* next = most_urgent_thread(*this);
    idle = !next;
    if (next) next = &share_the_processor(*this, *next, now);

    if (next != before) {
        if (before) switch_out(*before, cpu);
        if (next) switch_in(next->context, cpu);
        current = next ? std::optional{next->slot} : std::nullopt;
        known_outlook.reset();
    }
    if (next) next->state = ThreadState::running;
    if (known_outlook) known_outlook->waits_tried = true;
    return next != before;
}

void reschedule(System& system) {
    Kernel& kernel = system.kernel;
    kernel.reschedule_requested = false;
    if (kernel.schedule(system.cpu, system.cpu.cycles)) reset_idle_watch(system, system.cpu.cycles);
    if (ThreadRecord* thread = kernel.current_thread()) complete_wait(*thread, system.cpu);
}

} // namespace core
