#include "frontend/devices/device_thread.h"

namespace frontend {

base::Result<std::stop_source> DeviceThread::begin(Session session) {
    if (!thread.joinable()) {
        auto started = base::start_thread(name, [this](const std::stop_token& ending) { work(ending); });
        TRY(started);
        thread = std::move(*started);
    }
    std::exchange(latest, {}).request_stop();

    const std::lock_guard lock(mutex);
    waiting = Request{std::move(session), latest};
    requested.notify_one();
    return latest;
}

void DeviceThread::work(const std::stop_token& ending) {
    std::unique_lock lock(mutex);
    while (requested.wait(lock, ending, [this] { return waiting.has_value(); })) {
        Request request = *std::exchange(waiting, std::nullopt);
        lock.unlock();
        const std::stop_callback end_with_thread(ending, [&] { request.stop.request_stop(); });
        if (!request.stop.stop_requested())
            base::run_guarded([&] { request.session(request.stop.get_token()); });
        lock.lock();
    }
}

} // namespace frontend
