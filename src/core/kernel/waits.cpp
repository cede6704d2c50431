// What ends a wait on each kind of object, and how a thread begins and leaves a wait.
#include <algorithm>

#include "core/kernel/kernel.h"

namespace core {

bool Kernel::object_signaled(ObjectId id, ThreadSlot slot) const {
    const KernelObject* object = objects.find(id);
    if (!object) return true;
    return std::visit(
        overloaded{
            [&](const Thread& thread) { return threads[thread.slot].state == ThreadState::exited; },
            [](const Event& event) { return event.signaled; },
            [&](const Mutex& mutex) { return !mutex.owner || mutex.owner == slot; },
            [](const Semaphore& semaphore) { return semaphore.count > 0; },
            [](const Timer& timer) { return timer.signaled; },
            [](const auto&) { return true; },
        },
        *object);
}

void Kernel::acquire_object(ObjectId id, ThreadSlot slot) {
    KernelObject* object = objects.find(id);
    if (!object) return;
    // A pulse stays signalled for the other waiters; the scheduling pass clears it.
    const auto take_signal = [](auto& source) {
        if (source.reset_type == ResetType::one_shot) source.signaled = false;
    };
    std::visit(overloaded{
                   [&](Event& event) { take_signal(event); },
                   [&](Timer& timer) { take_signal(timer); },
                   [&](Mutex& mutex) {
                       mutex.owner = slot;
                       ++mutex.lock_count;
                   },
                   [](Semaphore& semaphore) { --semaphore.count; },
                   [](auto&) {},
               },
               *object);
}

std::optional<u32> Kernel::try_acquire(std::span<const ObjectId> ids, bool wait_all, ThreadSlot slot) {
    const auto signaled = [&](ObjectId id) { return object_signaled(id, slot); };
    if (wait_all) {
        if (!std::ranges::all_of(ids, signaled)) return std::nullopt;
        for (const ObjectId id : ids) acquire_object(id, slot);
        return 0;
    }
    const auto first = std::ranges::find_if(ids, signaled);
    if (first == ids.end()) return std::nullopt;
    acquire_object(*first, slot);
    return static_cast<u32>(first - ids.begin());
}

void Kernel::wait(std::span<const ObjectId> ids, bool wait_all, std::optional<u64> timeout_ticks, u64 now) {
    ThreadRecord* thread = current_thread();
    if (!thread) return;
    for (const ObjectId id : ids) objects.retain(id);
    clear_wait(thread->slot);
    thread->waiting_on.assign(ids.begin(), ids.end());
    thread->wait_all = wait_all;
    if (timeout_ticks) thread->deadline = time_after(now, *timeout_ticks);
    thread->wait_result.reset();
    thread->state = ThreadState::waiting;
    reschedule_requested = true;
}

void Kernel::sleep(u64 ticks, u64 now) {
    sleep_until(time_after(now, ticks));
}

void Kernel::sleep_until(u64 deadline) {
    ThreadRecord* thread = current_thread();
    if (!thread) return;
    clear_wait(thread->slot);
    thread->deadline = deadline;
    thread->state = ThreadState::sleeping;
    reschedule_requested = true;
}

void Kernel::clear_wait(ThreadSlot slot) {
    ThreadRecord& thread = threads[slot];
    for (const ObjectId id : thread.waiting_on) objects.release(id);
    thread.waiting_on.clear();
    thread.wait_all = false;
    thread.deadline.reset();
    thread.arbiter_address.reset();
    known_outlook.reset();
}

void Kernel::end_wait(ThreadSlot slot, WaitResult result) {
    clear_wait(slot);
    threads[slot].wait_result = result;
    threads[slot].state = ThreadState::ready;
}

void Kernel::signal_event(ObjectId id) {
    Event* event = objects.get<Event>(id);
    if (!event) return;
    if (event->reset_type == ResetType::pulse) {
        if (!has_waiter(id)) return;
        pulsed.push_back(id);
    }
    event->signaled = true;
    offer(id);
}

void Kernel::offer(ObjectId id) {
    if (known_outlook && (known_outlook->awaited & ThreadOutlook::bit_of(id)))
        known_outlook->waits_tried = false;
    reschedule_requested = true;
}

bool Kernel::has_waiter(ObjectId id) const {
    if (!(outlook().awaited & ThreadOutlook::bit_of(id))) return false;
    return std::ranges::any_of(threads, [&](const ThreadRecord& thread) {
        return thread.state == ThreadState::waiting &&
               std::ranges::find(thread.waiting_on, id) != thread.waiting_on.end();
    });
}

} // namespace core
