/*
 * Passes lines from any thread to one writing thread through a locked queue. `add` wakes the
 * writer, which takes the whole queue, writes it unlocked and then wakes those waiting in `flush`.
 * Both sides wait on `changed`, hence `notify_all`: waking just one could pick the wrong side.
 */
#include "base/log/line_writer.h"

#include <fmt/format.h>

#include "base/console.h"
#include "base/thread.h"

namespace base {
namespace {

constexpr size_t max_waiting_bytes = 4 << 20;

} // namespace

LineWriter::LineWriter(std::FILE* target, u64 max_bytes) : stream(target), limit(max_bytes) {
    if (auto started = start_thread("log", [this](const std::stop_token& stop) { write_out(stop); }))
        thread = std::move(*started);
}

LineWriter::~LineWriter() = default;

void LineWriter::add(std::string line) {
    const std::lock_guard lock(mutex);
    // Tested before the line is counted, so the last one accepted may exceed the bound.
    if (waiting_bytes >= max_waiting_bytes) {
        ++dropped;
        return;
    }
    // The note goes in ahead of the first line that finds room again, which is where the gap is.
    if (const u64 missing = std::exchange(dropped, 0))
        waiting.push_back(fmt::format("({} lines are missing here)", missing));
    waiting_bytes += line.size();
    waiting.push_back(std::move(line));
    changed.notify_all();
}

bool LineWriter::flush(std::chrono::milliseconds patience) {
    std::unique_lock lock(mutex, patience);
    return lock && changed.wait_for(lock, patience, [&] { return is_idle(); });
}

void LineWriter::write_now(std::string_view line) {
    constexpr std::chrono::milliseconds patience{100};
    // Lets the writer's thread finish first; what it leaves is taken over below.
    flush(patience);
    if (const std::unique_lock lock(mutex, patience); lock)
        for (const std::string& earlier : take_waiting()) print_line(stream, earlier);
    print_line(stream, line);
}

LineWriter::Lines LineWriter::take_waiting() {
    waiting_bytes = 0;
    return std::exchange(waiting, {});
}

void LineWriter::write(const Lines& lines) {
    std::string text;
    for (const std::string& line : lines) {
        // With a limit of 100 and 95 written, a line of 9 makes 105: it is written whole, the
        // notice follows once, and later lines stop here.
        if (written >= limit) break;
        written += line.size() + 1;
        text += line;
        text += '\n';
        if (written >= limit) text += "(the log is full)\n";
    }
    write_past_lock(stream, text);
}

void LineWriter::write_out(const std::stop_token& stop) {
    std::unique_lock lock(mutex);
    // After a stop request the loop ends once no line is waiting.
    while (changed.wait(lock, stop, [&] { return !waiting.empty(); })) {
        const Lines lines = take_waiting();
        // Keeps `is_idle` false while the queue is empty but its lines are not yet written.
        writing = true;
        lock.unlock();
        write(lines);
        lock.lock();
        writing = false;
        changed.notify_all();
    }
}

} // namespace base
