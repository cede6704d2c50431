// When timers fire, and when the clock will next wake a thread.
#include <algorithm>

#include "core/kernel/kernel.h"

namespace core {

namespace {

bool is_due(const Timer* timer, u64 now) {
    return timer && timer->deadline && *timer->deadline <= now;
}

/// A periodic timer keeps its phase; periods that nobody looked at are left out.
std::optional<u64> following_deadline(const Timer& timer, u64 now) {
    if (timer.interval == 0) return std::nullopt;
    const u64 last_due = now - (now - *timer.deadline) % timer.interval;
    return time_after(last_due, timer.interval);
}

std::optional<u64> earlier(std::optional<u64> a, std::optional<u64> b) {
    return a && b ? std::min(a, b) : a ? a : b;
}

} // namespace

bool Kernel::fire_timers(u64 now) {
    bool fired = false;
    for (const ObjectId id : timers) {
        Timer* timer = objects.get<Timer>(id);
        if (!is_due(timer, now)) continue;
        timer->signaled = true;
        timer->deadline = following_deadline(*timer, now);
        if (timer->reset_type == ResetType::pulse) pulsed.push_back(id);
        known_outlook.reset();
        fired = true;
    }
    return fired;
}

void Kernel::tick_timers(u64 now) {
    if (!fire_timers(now)) return;
    reschedule_requested = true;
    std::erase_if(pulsed, [&](ObjectId id) {
        if (has_waiter(id)) return false;
        if (Timer* timer = objects.get<Timer>(id)) timer->signaled = false;
        return true;
    });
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
    for (const ThreadRecord& thread : threads) {
        if (thread.runnable() && thread.slot != current) found.other_thread_ready = true;
        if (!thread.blocked()) continue;
        found.next_deadline = earlier(found.next_deadline, thread.deadline);
        for (const ObjectId id : thread.waiting_on) {
            found.awaited |= ThreadOutlook::bit_of(id);
            if (const Timer* timer = objects.get<Timer>(id))
                found.next_deadline = earlier(found.next_deadline, timer->deadline);
        }
    }
    return found;
}

} // namespace core
