/*
 * Runs device sessions one after another on a single thread. Callers leave a request under the
 * mutex and `work` picks it up; the stop source they share carries the end of a session both ways.
 * `latest` and `countdown` have no lock, so the public methods belong on one thread.
 */
#include "frontend/devices/device_thread.h"

#include <chrono>

namespace frontend {

base::Result<std::stop_source> DeviceThread::begin(Session session) {
    if (!thread.joinable()) {
        auto started = base::start_thread(name, [this](const std::stop_token& ending) { work(ending); });
        TRY(started);
        thread = std::move(*started);
    }
    std::exchange(latest, {}).request_stop();

    const std::lock_guard lock(mutex);
    // Replaces a request that has not been picked up yet, which then never runs.
    waiting = Request{std::move(session), latest};
    requested.notify_one();
    return latest;
}

void DeviceThread::end_soon() {
    // Holds its own copy of the stop source, so it can only ever stop the session it was started
    // for.
    auto started = base::start_thread(name, [session = latest](const std::stop_token& resumed) mutable {
        if (base::rest(std::chrono::seconds{2}, resumed)) session.request_stop();
    });
    if (started)
        countdown = std::move(*started);
    else
        latest.request_stop();
}

bool DeviceThread::resume() {
    // Assigning an empty `jthread` stops the countdown and joins it, so it can't fire after the
    // answer below.
    countdown = {};
    return !latest.stop_requested();
}

void DeviceThread::work(const std::stop_token& ending) {
    std::unique_lock lock(mutex);
    while (requested.wait(lock, ending, [this] { return waiting.has_value(); })) {
        Request request = *std::exchange(waiting, std::nullopt);
        // Released during the session, or `begin` would block until the device is done.
        lock.unlock();
        const std::stop_callback end_with_thread(ending, [&] { request.stop.request_stop(); });
        if (!request.stop.stop_requested())
            base::run_guarded([&] { request.session(request.stop.get_token()); });
        // Also marks a session that ended by itself, so that `resume` returns false for it.
        request.stop.request_stop();
        lock.lock();
    }
}

} // namespace frontend
