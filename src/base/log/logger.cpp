#include "base/log/logger.h"

#include <chrono>

#include "base/console.h"
#include "base/environment.h"
#include "base/log/filter.h"
#include "base/log/flood_gate.h"
#include "base/log/line_writer.h"

namespace base {
namespace {

bool colors_are_wanted() {
    const auto style = environment_variable("MORVEK_LOG_STYLE");
    return style == "always" || (style != "never" && shows_colors(stderr));
}

struct Logger {
    LogFilter filter{environment_variable("MORVEK_LOG").value_or("")};
    bool colored = colors_are_wanted();
    std::chrono::steady_clock::time_point start = std::chrono::steady_clock::now();
    FloodGate gate;
    Journal journal;
    LineWriter terminal{stderr};
};

Logger& logger() {
    static Logger& one = *new Logger;
    return one;
}

/// A terminal's code for the look of a level's lines.
int style_of(LogLevel level) {
    constexpr int plain = 0, faint = 2, red = 31, yellow = 33;
    switch (level) {
    case LogLevel::error: return red;
    case LogLevel::warn: return yellow;
    case LogLevel::info: return plain;
    default: return faint;
    }
}

bool wants_record(LogLevel level, std::string_view target) {
    return logger().filter.wants(level, target);
}

/// Spells out control characters, except line ends and tabs: a title's text could clear the terminal, or
/// worse.
std::string without_controls(std::string_view text) {
    std::string safe;
    safe.reserve(text.size());
    for (size_t at = 0; at < text.size(); ++at) {
        const u8 byte = static_cast<u8>(text[at]),
                 next = at + 1 < text.size() ? static_cast<u8>(text[at + 1]) : 0;
        // U+0080 to U+009F take two bytes.
        const bool is_long = byte == 0xC2 && next >= 0x80 && next < 0xA0;
        if (is_long || byte == 0x7F || (byte < 0x20 && byte != '\n' && byte != '\t')) {
            safe += fmt::format("\\x{:02X}", is_long ? next : byte);
            at += is_long;
        } else {
            safe += text[at];
        }
    }
    return safe;
}

void write_record(LogLevel level, std::string_view target, std::string_view message) {
    std::string line = journal().add(log_seconds(), level, target, without_controls(message));
    if (logger().colored) line = fmt::format("\x1B[{}m{}\x1B[0m", style_of(level), line);
    logger().terminal.add(std::move(line));
}

/// Records of one kind that this thread wrote one after the other, and that were held back.
struct Streak {
    size_t hash_of_kind = 0;
    u64 length = 0;
};
thread_local Streak streak;

bool admits_record(LogLevel level, std::string_view target, std::string_view kind) {
    // A title may log in every round of a loop. After thousands of records only one in 16 goes to the gate,
    // and counts for all 16: the clock and the gate's lock would take as long as the loop.
    constexpr u64 long_streak = 10'000, sample = 16;
    const size_t hash = std::hash<std::string_view>{}(kind);
    if (hash != streak.hash_of_kind) streak = {hash};
    const bool sampled = ++streak.length > long_streak;
    if (sampled && streak.length % sample != 0) return false;

    const f64 now = log_seconds();
    for (const auto& summary : logger().gate.take_summaries(now))
        write_record(summary.level, summary.target, fmt::format("... and {} more", grouped(summary.count)));
    const bool admitted = logger().gate.admits(now, level, target, kind, sampled ? sample : 1);
    if (admitted) streak.length = 0;
    return admitted;
}

} // namespace

void install_logger() {
    static const LogSink sink{logger().filter.most_verbose(), wants_record, write_record, admits_record};
    if (const LogSink* installed = set_log_sink(&sink)) {
        set_log_sink(installed);
        return;
    }
    std::atexit([] { flush_log(); });
}

Journal& journal() {
    return logger().journal;
}

void print_error(std::string line) {
    logger().terminal.add(std::move(line));
}

void flush_log(std::chrono::milliseconds patience) {
    logger().journal.flush(patience);
    logger().terminal.flush(patience);
}

void log_crash(std::string_view line, std::string (*backtrace)()) {
    logger().journal.add_crash(line, backtrace);
    // Perhaps nobody reads standard error, so this thread does not write there itself.
    constexpr std::chrono::milliseconds patience{250};
    LineWriter& terminal = logger().terminal;
    if (!terminal.flush(patience)) return;
    terminal.add(std::string(line));
    terminal.flush(patience);
}

f64 log_seconds() {
    return std::chrono::duration<f64>(std::chrono::steady_clock::now() - logger().start).count();
}

} // namespace base
