// When timers fire, and when the clock will next wake a thread.
#include <algorithm>

#include "core/kernel/kernel.h"

namespace core {

namespace {

bool is_due(const Timer* timer, u64 now) {
    return timer && timer->deadline && *timer->deadline <= now;
}

/// A periodic timer keeps its phase; periods that have passed unnoticed are skipped.
std::optional<u64> following_deadline(const Timer& timer, u64 now) {
    if (timer.interval == 0) return std::nullopt;
    const u64 last_due = now - (now - *timer.deadline) % timer.interval;
    return time_after(last_due, timer.interval);
}

std::optional<u64> earlier(std::optional<u64> a, std::optional<u64> b) {
    return a && b ? std::min(a, b) : a ? a : b;
}

/// A thread that holds a mutex becomes as urgent as those that wait for it. Says whether this changed any
/// thread: since that one may wait for a mutex too, another round is needed.
bool lend_urgency(const Kernel& kernel) {
    bool lent = false;
    for (const ThreadRecord& thread : kernel.threads) {
        for (const ObjectId id : thread.waiting_on) {
            const Mutex* mutex = kernel.objects.get<Mutex>(id);
            if (!mutex || !mutex->owner) continue;
            const ThreadRecord& owner = kernel.threads[*mutex->owner];
            if (owner.urgency <= thread.urgency) continue;
            owner.urgency = thread.urgency;
            lent = true;
        }
    }
    return lent;
}

} // namespace

void Kernel::tick_timers(u64 now) {
    for (const ObjectId id : timers) {
        Timer* timer = objects.get<Timer>(id);
        if (!is_due(timer, now)) continue;
        timer->deadline = following_deadline(*timer, now);
        known_outlook.reset();
        signal(id, *timer);
    }
}

bool Kernel::timer_due(u64 now) const {
    return std::ranges::any_of(timers, [&](ObjectId id) { return is_due(objects.get<Timer>(id), now); });
}

void Kernel::rebuild_timer_list() {
    timers.clear();
    for (ObjectId id = 0; id < objects.slots.size(); ++id) {
        if (objects.get<Timer>(id)) timers.push_back(id);
    }
}

std::optional<u64> Kernel::next_timer_deadline() const {
    std::optional<u64> earliest;
    for (const ObjectId id : timers) {
        if (const Timer* timer = objects.get<Timer>(id)) earliest = earlier(earliest, timer->deadline);
    }
    return earliest;
}

const ThreadOutlook& Kernel::scan_threads() const {
    ThreadOutlook& found = known_outlook.emplace();
    if (alarm != end_of_time) found.next_deadline = alarm;
    bool mutex_awaited = false;
    for (const ThreadRecord& thread : threads) {
        thread.urgency = thread.priority;
        if (thread.runnable()) ++found.runnable_threads;
        if (!thread.blocked()) continue;
        found.next_deadline = earlier(found.next_deadline, thread.deadline);
        for (const ObjectId id : thread.waiting_on) {
            found.awaited |= ThreadOutlook::bit_of(id);
            const KernelObject* object = objects.find(id);
            if (const Timer* timer = std::get_if<Timer>(object))
                found.next_deadline = earlier(found.next_deadline, timer->deadline);
            if (std::get_if<Mutex>(object)) mutex_awaited = true;
        }
    }
    while (mutex_awaited) mutex_awaited = lend_urgency(*this);
    return found;
}

} // namespace core
