// Named threads. Their owner holds the `std::jthread`, whose end asks the thread to stop and joins it.
#pragma once

#include <chrono>
#include <functional>
#include <stop_token>
#include <string>
#include <string_view>
#include <thread>

#include "base/result.h"

namespace base {

/// Fails with the system's reason when no thread can be had. An exception that leaves `body` ends only that
/// thread, and is told to the failure handler.
Result<std::jthread> start_thread(std::string name, std::function<void(std::stop_token)> body);

/// Sleeps for that time. False when asked to stop, and then it returns at once.
bool rest(std::chrono::nanoseconds time, const std::stop_token& stop);

/// From now on the calling thread, and on Linux whatever it starts, lets others go first.
void lower_thread_priority();

/// The name given to `start_thread`; else "main" or "<unnamed>".
std::string_view thread_name();

/// The lowest address of the calling thread's stack, which grows towards it; 0 when the system does not say.
uintptr_t stack_end();

/// Calls `job`; an exception that leaves it goes to the failure handler, and the answer is false.
bool run_guarded(const std::function<void()>& job);

/// Sets who is told, on the failing thread, of an exception that left a thread's body or a job. Until this is
/// called, a line on standard error tells of it.
void set_failure_handler(void (*handler)(std::string_view description));

} // namespace base
