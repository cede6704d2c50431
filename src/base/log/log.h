// What every module logs through, from any thread. A file names its target once,
//     constexpr base::Log logger{"morvek_core::kernel"};
// and says `logger.warn("unknown handle 0x{:08X}", handle)`. Where the records go is the sink's business;
// without one they are dropped.
#pragma once

#include <atomic>
#include <string_view>

#include <fmt/format.h>

#include "base/types.h"

namespace base {

/// From the most to the least urgent. `off` only stands in filters.
enum class LogLevel : u8 { off, error, warn, info, debug, trace };

struct LogSink {
    /// No record above this level is wanted under any target.
    LogLevel most_verbose;
    bool (*wants)(LogLevel, std::string_view target);
    void (*write)(LogLevel, std::string_view target, std::string_view message);
    /// Null admits every record that is wanted. Records of one kind are those that the same line of code
    /// writes.
    bool (*admits)(LogLevel, std::string_view target, std::string_view kind) = nullptr;
};

/// Gives the sink that was installed before. A sink must outlive its time in place; null removes it.
const LogSink* set_log_sink(const LogSink* sink);

class Log {
public:
    explicit constexpr Log(std::string_view module_path) : target(module_path) {}

    /// Costs a single load when the level is not wanted anywhere. Ask this before working out arguments that
    /// cost something.
    bool enabled(LogLevel level) const {
        return level <= most_verbose.load(std::memory_order_relaxed) && wanted(level);
    }

    template <class... Args> void at(LogLevel level, fmt::format_string<Args...> text, Args&&... args) const {
        if (enabled(level)) write(level, text, fmt::make_format_args(args...));
    }
    template <class... Args> void error(fmt::format_string<Args...> text, Args&&... args) const {
        at(LogLevel::error, text, std::forward<Args>(args)...);
    }
    template <class... Args> void warn(fmt::format_string<Args...> text, Args&&... args) const {
        at(LogLevel::warn, text, std::forward<Args>(args)...);
    }
    template <class... Args> void info(fmt::format_string<Args...> text, Args&&... args) const {
        at(LogLevel::info, text, std::forward<Args>(args)...);
    }
    template <class... Args> void debug(fmt::format_string<Args...> text, Args&&... args) const {
        at(LogLevel::debug, text, std::forward<Args>(args)...);
    }
    template <class... Args> void trace(fmt::format_string<Args...> text, Args&&... args) const {
        at(LogLevel::trace, text, std::forward<Args>(args)...);
    }

    /// For a text from outside. Only records with the same text are of one kind.
    void quote(LogLevel level, std::string_view message) const {
        if (enabled(level)) write(level, message);
    }

private:
    friend const LogSink* set_log_sink(const LogSink*);

    bool wanted(LogLevel level) const;
    void write(LogLevel level, fmt::string_view text, fmt::format_args args) const;
    void write(LogLevel level, std::string_view message) const;

    static inline std::atomic<LogLevel> most_verbose = LogLevel::off;
    std::string_view target;
};

} // namespace base
