// What is kept of the log: its newest lines in memory, for problem reports, and all of them in a file once
// there is a folder for one. Any thread may call. Nothing here reports a failure: the log is where it would
// go.
#pragma once

#include <deque>
#include <filesystem>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "base/files.h"
#include "base/log/line_writer.h"
#include "base/log/log.h"

namespace base {

struct RecentLog {
    /// Oldest first, without line ends.
    std::vector<std::string> lines;
    /// The computer's GPU and the interface to it, as the presenter last reported them.
    std::optional<std::string> gpu_name;
};

class Journal {
public:
    static constexpr size_t ring_size = 400;

    /// Turns "morvek.log" into "morvek.previous.log" and starts a new one with the lines in memory.
    void open_file(const std::filesystem::path& folder);

    /// Gives the line that it made of the record. It reaches the file a moment later.
    std::string add(f64 seconds, LogLevel level, std::string_view target, std::string_view message);

    /// For a thread in an unknown state, which may even have failed inside `add`. The line is in the file
    /// before anything is allocated or `backtrace` is called, and only the file gets the backtrace.
    void add_crash(std::string_view line, std::string (*backtrace)());

    RecentLog recent() const;

    /// Waits until the file has all lines, or for as long as `patience` allows.
    void flush(std::chrono::milliseconds patience);

private:
    void push(std::string_view line);

    mutable std::timed_mutex mutex;
    File file;
    /// Null until there is a file.
    std::unique_ptr<LineWriter> writer;
    std::deque<std::string> ring;
    std::optional<std::string> gpu_name;
};

} // namespace base
