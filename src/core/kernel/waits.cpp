// What ends a wait on each kind of object, and how a thread begins and leaves a wait.
#include <algorithm>

#include "core/kernel/kernel.h"

namespace core {

namespace {

bool waits_for(const ThreadRecord& thread, ObjectId id) {
    return thread.state == ThreadState::waiting &&
           std::ranges::find(thread.waiting_on, id) != thread.waiting_on.end();
}

} // namespace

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
    const auto take_signal = [](auto& source) {
        if (source.reset_type == ResetType::one_shot) source.signaled = false;
    };
    std::visit(overloaded{
                   [&](Event& event) { take_signal(event); },
                   [&](Timer& timer) { take_signal(timer); },
                   [&](Mutex& mutex) {
                       set_owner(id, mutex, slot);
                       ++mutex.lock_count;
                   },
                   [](Semaphore& semaphore) { --semaphore.count; },
                   [](auto&) {},
               },
               *object);
}

void Kernel::set_owner(ObjectId id, Mutex& mutex, std::optional<ThreadSlot> owner) {
    mutex.owner = owner;
    if (known_outlook && (known_outlook->awaited & ThreadOutlook::bit_of(id))) known_outlook.reset();
}

std::optional<u32> Kernel::signaled_position(std::span<const ObjectId> ids, bool wait_all,
                                             ThreadSlot slot) const {
    const auto signaled = [&](ObjectId id) { return object_signaled(id, slot); };
    if (wait_all) return std::ranges::all_of(ids, signaled) ? std::optional(0u) : std::nullopt;
    const auto first = std::ranges::find_if(ids, signaled);
    return first == ids.end() ? std::nullopt : std::optional(static_cast<u32>(first - ids.begin()));
}

std::optional<u32> Kernel::try_acquire(std::span<const ObjectId> ids, bool wait_all, ThreadSlot slot) {
    const auto position = signaled_position(ids, wait_all, slot);
    if (!position) return std::nullopt;
    for (const ObjectId id : wait_all ? ids : ids.subspan(*position, 1)) acquire_object(id, slot);
    return position;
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
    thread.fresh_slice = true;
    thread.place_in_line = ++last_place;
    known_outlook.reset();
}

void Kernel::end_wait(ThreadSlot slot, WaitResult result) {
    clear_wait(slot);
    threads[slot].wait_result = result;
    threads[slot].state = ThreadState::ready;
    reschedule_requested = true;
}

void Kernel::signal_event(ObjectId id) {
    if (Event* event = objects.get<Event>(id)) signal(id, *event);
}

void Kernel::offer(ObjectId id) {
    const auto rank_of = [&](const ThreadRecord& thread) {
        const bool takes = waits_for(thread, id) &&
                           signaled_position(thread.waiting_on, thread.wait_all, thread.slot).has_value();
        return takes ? thread.urgency : unranked;
    };
    while (outlook().awaited & ThreadOutlook::bit_of(id)) {
        const ThreadRecord* taker = first_in_line(rank_of);
        if (!taker) return;
        end_wait(taker->slot, WaitSignaled{*try_acquire(taker->waiting_on, taker->wait_all, taker->slot)});
    }
}

bool Kernel::has_waiter(ObjectId id) const {
    if (!(outlook().awaited & ThreadOutlook::bit_of(id))) return false;
    return std::ranges::any_of(threads, [&](const ThreadRecord& thread) { return waits_for(thread, id); });
}

} // namespace core
