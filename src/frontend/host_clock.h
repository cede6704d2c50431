// The computer's time as the front end sees it. Whatever paces or measures frames asks `App::clock`, so that
// a test can put its own time in.
#pragma once

#include <chrono>
#include <functional>

#include "platform/sleep.h"

namespace frontend {

using Instant = std::chrono::steady_clock::time_point;
using Duration = std::chrono::nanoseconds;

struct HostClock {
    std::function<Instant()> now = std::chrono::steady_clock::now;
    std::function<void(Instant)> sleep_until = platform::sleep_until;
    std::function<void(Instant)> spin_until = platform::spin_until;
};

} // namespace frontend
