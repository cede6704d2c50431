// The one thread that deals with a device, so that the main thread never waits for it. A session lasts from
// switching the device on to switching it off. Sessions never overlap: a device that the last one still holds
// would be refused to the next as busy.
#pragma once

#include <condition_variable>
#include <mutex>
#include <optional>

#include "base/thread.h"

namespace frontend {

class DeviceThread {
public:
    /// Holds the device until it is asked to stop, or until the device fails.
    using Session = std::function<void(std::stop_token)>;

    /// The thread starts with the first session.
    explicit DeviceThread(std::string thread_name) : name(std::move(thread_name)) {}

    /// Asks the last session to stop, and runs the new one when the last has ended, unless the new one is
    /// stopped by then too. The result stops the new session.
    base::Result<std::stop_source> begin(Session session);

    /// Asks the latest session to stop in two seconds: titles switch a device off and on again for each
    /// picture, and it takes a while to open.
    void end_soon();

    /// Lets the latest session go on. False when it has ended or been asked to stop.
    bool resume();

private:
    struct Request {
        Session session;
        std::stop_source stop;
    };

    void work(const std::stop_token& ending);

    const std::string name;
    std::stop_source latest;
    /// Runs until the latest session is asked to stop.
    std::jthread countdown;

    std::mutex mutex;
    std::condition_variable_any requested;
    std::optional<Request> waiting;

    /// Last, so that it has ended before the rest goes.
    std::jthread thread;
};

} // namespace frontend
