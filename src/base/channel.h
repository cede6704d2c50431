// Carries values from any thread to one receiver, in order. Copies of a `Channel` are the same channel,
// so a worker can keep its end after the receiver has lost interest.
#pragma once

#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>

namespace base {

template <class T> class Channel {
public:
    void send(T value) const {
        {
            const std::lock_guard lock(shared->mutex);
            shared->queue.push_back(std::move(value));
        }
        shared->arrived.notify_one();
    }

    /// The oldest value, without waiting: what the main thread uses.
    std::optional<T> poll() const {
        const std::lock_guard lock(shared->mutex);
        return take();
    }

    /// For workers: waits for a value; gives nothing when asked to stop while the channel is empty.
    std::optional<T> receive(const std::stop_token& stop) const {
        std::unique_lock lock(shared->mutex);
        shared->arrived.wait(lock, stop, [&] { return !shared->queue.empty(); });
        return take();
    }

private:
    struct Shared {
        std::mutex mutex;
        std::condition_variable_any arrived;
        std::deque<T> queue;
    };

    std::optional<T> take() const {
        if (shared->queue.empty()) return std::nullopt;
        std::optional<T> value = std::move(shared->queue.front());
        shared->queue.pop_front();
        return value;
    }

    std::shared_ptr<Shared> shared = std::make_shared<Shared>();
};

} // namespace base
