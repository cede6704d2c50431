// Waits that are exact enough to pace frames by.
#pragma once

#include <chrono>

namespace platform {

/// Wakes within about a millisecond of the time, also where the system's plain sleep has coarser steps.
void sleep_until(std::chrono::steady_clock::time_point time);

/// Keeps the processor: for the last moments of a wait.
void spin_until(std::chrono::steady_clock::time_point time);

} // namespace platform
