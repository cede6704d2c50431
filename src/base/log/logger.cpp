#include "base/log/logger.h"

#include <chrono>

#include "base/console.h"
#include "base/environment.h"
#include "base/log/filter.h"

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
    Journal journal;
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

void write_record(LogLevel level, std::string_view target, std::string_view message) {
    const std::string line = journal().add(log_seconds(), level, target, message);
    print_line(stderr, logger().colored ? fmt::format("\x1B[{}m{}\x1B[0m", style_of(level), line) : line);
}

} // namespace

void install_logger() {
    static const LogSink sink{logger().filter.most_verbose(), wants_record, write_record};
    if (const LogSink* installed = set_log_sink(&sink)) set_log_sink(installed);
}

Journal& journal() {
    return logger().journal;
}

f64 log_seconds() {
    return std::chrono::duration<f64>(std::chrono::steady_clock::now() - logger().start).count();
}

} // namespace base
