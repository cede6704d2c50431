// Runs another program and waits for it. Arguments are a list that no shell ever sees. Whatever the
// child starts ends with it, also when this program itself is killed. Callable from any thread.
#pragma once

#include <chrono>
#include <filesystem>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/result.h"
#include "base/types.h"

namespace base {

struct Command {
    std::filesystem::path program; // a bare name is looked for on the search path
    std::vector<std::string> args;
    std::filesystem::path working_dir; // empty: ours
    /// Variables that the child gets in addition to ours, or in place of them.
    std::map<std::string, std::string> environment;
    bool low_priority = false;
    std::optional<std::chrono::milliseconds> time_limit;
    /// Limits the processor time of the child and all that it started together, however long they run.
    std::optional<std::chrono::milliseconds> processor_limit;
    /// Asked some twenty times a second while the child runs; false ends it.
    std::function<bool()> keep_running;
};

enum class Ending : u8 { Exited, Signalled, TimedOut, Stopped };

struct FinishedProcess {
    Ending ending = Ending::Exited;
    u32 code = 0; // the exit status, or the signal's number
    std::string output;
    std::string errors;

    bool succeeded() const { return ending == Ending::Exited && code == 0; }
};

/// The child reads an empty input and opens no window. Fails, with the system's text, only when the
/// program could not be started.
Result<FinishedProcess> run_process(const Command& command);

/// Starts a program that is the user's from then on, such as a file manager: it is not waited for and may
/// outlive this one. Only the command's program and arguments count.
Result<void> launch_process(const Command& command);

u32 own_process_id();

/// Ends this program at once. No library gets to tidy up: that could wait for a thread that is gone.
[[noreturn]] void end_own_process(int code);

/// "exit code: 1"; a status with its top bit set, which is a crash on Windows, as "exit code: 0xc0000005".
std::string describe_ending(const FinishedProcess& process);

} // namespace base
