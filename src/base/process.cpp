#include "base/process.h"

#include <fmt/format.h>

#include "base/child.h"

namespace base {
namespace {

using namespace std::chrono_literals;

constexpr auto poll_interval = 50ms;

/// Waits for the child. Gives the reason if it has to be ended before it ends by itself.
std::optional<Ending> wait_or_give_up(Child& child, const Command& command) {
    const auto started = std::chrono::steady_clock::now();
    auto left_to_compute = command.processor_limit.value_or(0ms);
    auto next_look = started + left_to_compute;
    while (!child.wait(poll_interval)) {
        const auto now = std::chrono::steady_clock::now();
        if (command.keep_running && !command.keep_running()) return Ending::Stopped;
        if (command.time_limit && now - started >= *command.time_limit) return Ending::TimedOut;
        // Asking for the processor time is slow, and one core alone cannot use up the rest before
        // `next_look`.
        if (!command.processor_limit || now < next_look) continue;
        left_to_compute = *command.processor_limit - child.processor_time();
        if (left_to_compute <= 0ms) return Ending::TimedOut;
        next_look = now + left_to_compute;
    }
    return std::nullopt;
}

} // namespace

Result<FinishedProcess> run_process(const Command& command) {
    Result<Child> child = Child::start(command);
    if (!child) return child.error();

    const std::optional<Ending> given_up = wait_or_give_up(*child, command);
    FinishedProcess finished = child->finish();
    if (given_up) finished.ending = *given_up;
    return finished;
}

std::string describe_ending(const FinishedProcess& process) {
    switch (process.ending) {
    case Ending::Signalled: return fmt::format("signal: {}", process.code);
    case Ending::TimedOut: return "it took too long";
    case Ending::Stopped: return "stopped";
    case Ending::Exited: break;
    }
    if (process.code >> 31) return fmt::format("exit code: {:#x}", process.code);
    return fmt::format("exit code: {}", process.code);
}

} // namespace base
