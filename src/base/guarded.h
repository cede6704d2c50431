// A value that can only be reached while its lock is held.
#pragma once

#include <atomic>
#include <mutex>
#include <utility>

namespace base {

template <class T> class Guarded {
public:
    Guarded() = default;
    explicit Guarded(T initial) : value(std::move(initial)) {}

    /// Calls `use(T&)` under the lock and gives a copy of its result.
    template <class Use> auto with(Use&& use) {
        const std::lock_guard lock(mutex);
        try {
            return std::forward<Use>(use)(value);
        } catch (...) {
            broken = true;
            throw;
        }
    }

    template <class Use> auto with(Use&& use) const {
        const std::lock_guard lock(mutex);
        return std::forward<Use>(use)(value);
    }

    /// Whether a writer ever failed half-way. The value stays usable; its owner decides whether to trust it.
    bool poisoned() const { return broken; }

private:
    mutable std::mutex mutex;
    std::atomic<bool> broken = false;
    T value{};
};

} // namespace base
