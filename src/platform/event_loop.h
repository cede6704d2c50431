// The connection to the window system. There is one, on the main thread, and it outlives every window.
#pragma once

#include <functional>
#include <memory>

#include "base/result.h"
#include "platform/events.h"

namespace platform {

class EventLoop {
public:
    /// Fails where there is no display.
    static base::Result<EventLoop> create();

    /// Hands over the events that wait, in order, and never waits for one. On Windows it does not return
    /// while the user drags or resizes a window: `meanwhile` is called again and again during that time.
    void poll(const std::function<void(const WindowEvent&)>& handle, const std::function<void()>& meanwhile);

private:
    std::shared_ptr<class Subsystem> video;
};

} // namespace platform
