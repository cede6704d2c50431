// Writes lines on a thread of its own: whoever logs waits neither for a disk nor for a program that has taken
// our standard error and never reads it.
#pragma once

#include <condition_variable>
#include <cstdio>
#include <deque>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>

#include "base/types.h"

namespace base {

class LineWriter {
public:
    /// The stream must outlive it. Beyond `max_bytes` nothing but a crash is written.
    explicit LineWriter(std::FILE* target, u64 max_bytes = UINT64_MAX);
    /// Waits until all is written.
    ~LineWriter();

    /// While some megabytes wait to be written, further lines are dropped. A line in their place says how
    /// many.
    void add(std::string line);

    /// Waits until all is written, or for as long as `patience` allows; then the answer is false.
    bool flush(std::chrono::milliseconds patience);

    /// For a crash, which may be that of the writer's own thread. Writes on the calling thread, after all
    /// lines that wait.
    void write_now(std::string_view line);

private:
    using Lines = std::deque<std::string>;

    bool is_idle() const { return waiting.empty() && !writing; }
    Lines take_waiting();
    void write(const Lines& lines);
    void write_out(const std::stop_token& stop);

    std::FILE* const stream;
    const u64 limit;
    /// Used by the writer's thread alone.
    u64 written = 0;

    std::timed_mutex mutex;
    std::condition_variable_any changed;
    Lines waiting;
    size_t waiting_bytes = 0;
    u64 dropped = 0;
    bool writing = false;
    /// Last, so that it is joined before the rest goes.
    std::jthread thread;
};

} // namespace base
