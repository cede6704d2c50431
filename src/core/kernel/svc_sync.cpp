// The system calls of mutexes, semaphores, events and timers, and the two that wait for objects.
#include <algorithm>
#include <limits>

#include "core/kernel/calls.h"
#include "memory/memory.h"

namespace core {

namespace {

// Also the size of the array in `wait_synchronization_n`, so the count has to be checked against
// it before the array is filled.
constexpr u32 max_handles_in_a_wait = 256;

// Every number other than 1 and 2, known or not, gives a one-shot object.
ResetType reset_type_from(u32 argument) {
    if (argument == 1) return ResetType::sticky;
    return argument == 2 ? ResetType::pulse : ResetType::one_shot;
}

/// A time-out of 0 only looks, and a negative one never ends.
CallResult wait_for(const SystemCall& call, std::span<const ObjectId> ids, bool wait_all, u64 timeout,
                    WaitOrigin origin) {
    Kernel& kernel = call.kernel;
    ThreadRecord* thread = kernel.current_thread();
    if (!thread) return svc_result::success;
    // Tries before it waits, so a free object is taken without blocking, even with a time-out of
    // 0. Only a wait on many objects reports a position; for a single one r1 is left alone.
    if (const auto position = kernel.try_acquire(ids, wait_all, thread->slot)) {
        if (origin == WaitOrigin::wait_many) call.r[1] = *position;
        return svc_result::success;
    }
    if (timeout == 0) return svc_result::timed_out;
    kernel.wait(ids, wait_all, time_out_ticks(timeout), call.now);
    thread->wait_origin = origin;
    // There is no result to return yet, because it depends on how the wait ends.
    return std::nullopt;
}

} // namespace

CallResult svc::create_mutex(const SystemCall& call) {
    // The owner and the lock count must agree: a locked mutex starts with the current thread and
    // 1, an unlocked one with nobody and 0.
    const bool locked = call.r[1] != 0;
    return call.hand_out(Mutex{"Mutex", locked ? call.kernel.current : std::nullopt, locked ? 1u : 0u},
                         "Mutex");
}

CallResult svc::release_mutex(const SystemCall& call) {
    const auto id = call.kernel.resolve_handle(call.r[0]);
    Mutex* mutex = id ? call.kernel.objects.get<Mutex>(*id) : nullptr;
    if (!mutex) return call.refuse_handle(call.r[0]);
    // The test for an owner is not redundant. Two empty optionals compare equal, so with no owner
    // and no current thread the second test alone would let the count drop below 0.
    if (!mutex->owner || mutex->owner != call.kernel.current) return svc_result::not_the_owner;
    // A mutex locked three times takes three releases. Only the last clears the owner, and it does
    // so before the offer, so that waiting threads find the mutex free.
    if (--mutex->lock_count == 0) {
        call.kernel.set_owner(*id, *mutex, std::nullopt);
        call.kernel.offer(*id);
    }
    return svc_result::success;
}

CallResult svc::create_semaphore(const SystemCall& call) {
    return call.hand_out(Semaphore{"Semaphore", static_cast<i32>(call.r[1]), static_cast<i32>(call.r[2])},
                         "Semaphore");
}

CallResult svc::release_semaphore(const SystemCall& call) {
    const auto id = call.kernel.resolve_handle(call.r[1]);
    Semaphore* semaphore = id ? call.kernel.objects.get<Semaphore>(*id) : nullptr;
    if (!semaphore) return call.refuse_handle(call.r[1]);
    // Added in 64 bits, as two 32-bit numbers could overflow. With a count of 1, a maximum of 4
    // and a release of 5, the sum is 6, 4 is stored and r1 returns the old count of 1.
    const i64 count = i64{semaphore->count} + static_cast<i32>(call.r[2]);
    call.r[1] = static_cast<u32>(semaphore->count);
    // The lowest 32-bit number as the lower bound keeps the clamp valid for any maximum, even a
    // negative one.
    semaphore->count =
        static_cast<i32>(std::clamp<i64>(count, std::numeric_limits<i32>::min(), semaphore->maximum));
    call.kernel.offer(*id);
    return svc_result::success;
}

CallResult svc::create_event(const SystemCall& call) {
    // r1 holds the reset type on entry and the new handle on return.
    call.r[1] = call.kernel.create_event(reset_type_from(call.r[1]), "Event").handle;
    return svc_result::success;
}

CallResult svc::signal_event(const SystemCall& call) {
    const auto id = call.kernel.resolve_handle(call.r[0]);
    if (!id) return call.refuse_handle(call.r[0]);
    call.kernel.signal_event(*id);
    return svc_result::success;
}

CallResult svc::clear_event(const SystemCall& call) {
    const auto id = call.kernel.resolve_handle(call.r[0]);
    if (!id) return call.refuse_handle(call.r[0]);
    // A handle to another kind of object is accepted and nothing changes. Clearing can free no
    // waiting thread, so nothing is offered.
    if (Event* event = call.kernel.objects.get<Event>(*id)) event->signaled = false;
    return svc_result::success;
}

CallResult svc::create_timer(const SystemCall& call) {
    const NewObject timer = call.kernel.create_object(Timer{"Timer", reset_type_from(call.r[1])}, "Timer");
    // Timers are listed by id besides being in the object table, so that they can be reached
    // without a handle.
    call.kernel.timers.push_back(timer.id);
    call.r[1] = timer.handle;
    return svc_result::success;
}

CallResult svc::set_timer(const SystemCall& call) {
    // Timers are brought up to date first, so that what was due under the old deadline is settled
    // before the new one replaces it.
    call.kernel.tick_timers(call.now);
    Timer* timer = call.kernel.resolve<Timer>(call.r[0]);
    if (!timer) return call.refuse_handle(call.r[0]);
    // r0 holds the handle, so the first delay comes from r2 and r3 and the interval from r1 and
    // r4. A time that does not convert counts as 0, which makes the deadline now.
    timer->deadline = time_after(call.now, signed_ns_to_ticks(call.pair(3, 2)).value_or(0));
    timer->interval = signed_ns_to_ticks(call.pair(4, 1)).value_or(0);
    timer->signaled = false;
    call.kernel.known_outlook.reset();
    return svc_result::success;
}

CallResult svc::cancel_timer(const SystemCall& call) {
    call.kernel.tick_timers(call.now);
    // Only the deadline goes. A timer that has already fired stays signaled until it is cleared,
    // set again or taken by a wait.
    if (Timer* timer = call.kernel.resolve<Timer>(call.r[0])) timer->deadline.reset();
    call.kernel.known_outlook.reset();
    return svc_result::success;
}

CallResult svc::clear_timer(const SystemCall& call) {
    call.kernel.tick_timers(call.now);
    // The deadline is untouched, so the timer keeps running; that is why `known_outlook` need not
    // be reset here, unlike in `set_timer` and `cancel_timer`.
    if (Timer* timer = call.kernel.resolve<Timer>(call.r[0])) timer->signaled = false;
    return svc_result::success;
}

ResultCode refuse_wait(Handle handle) {
    svc_log.warn("svcWaitSynchronization1 on invalid handle 0x{:X}", handle);
    return svc_result::invalid_handle;
}

CallResult svc::wait_synchronization_1(const SystemCall& call) {
    // Without this, a timer that is already due could still look unsignaled, and the thread would
    // wait or time out for nothing.
    call.kernel.tick_timers(call.now);
    const auto id = call.kernel.resolve_handle(call.r[0]);
    if (!id) return refuse_wait(call.r[0]);
    return wait_for(call, {&*id, 1}, false, call.pair(3, 2), WaitOrigin::wait_one);
}

CallResult svc::wait_synchronization_n(const SystemCall& call) {
    call.kernel.tick_timers(call.now);
    const u32 count = call.r[2];
    if (count > max_handles_in_a_wait) {
        svc_log.warn("svcWaitSynchronizationN on {} handles, more than {}", count, max_handles_in_a_wait);
        return svc_result::invalid_handle;
    }
    std::array<ObjectId, max_handles_in_a_wait> ids;
    // All handles are resolved before anything is acquired. If the one at index 2 is invalid, the
    // objects at 0 and 1 have not been touched.
    for (u32 index = 0; index < count; ++index) {
        const Handle handle = read_word(call.memory, call.r[1], index);
        const auto id = call.kernel.resolve_handle(handle);
        if (!id) {
            svc_log.warn("svcWaitSynchronizationN: invalid handle 0x{:X} at index {}", handle, index);
            return svc_result::invalid_handle;
        }
        ids[index] = *id;
    }
    // Only the first `count` entries were filled, so the span must end there. The time-out is
    // split between r0 and r4, because r1 to r3 hold the list, its length and whether to wait for
    // all.
    return wait_for(call, {ids.data(), count}, call.r[3] != 0, call.pair(4, 0), WaitOrigin::wait_many);
}

} // namespace core
