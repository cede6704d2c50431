/*
 * Holds the installed sink and hands it the records that pass `Log::enabled` and the sink's own
 * `admits`.
 */
#include "base/log/log.h"

namespace base {
namespace {

std::atomic<const LogSink*> installed_sink = nullptr;

bool is_admitted(const LogSink& sink, LogLevel level, std::string_view target, std::string_view kind) {
    return !sink.admits || sink.admits(level, target, kind);
}

} // namespace

const LogSink* set_log_sink(const LogSink* sink) {
    Log::most_verbose = sink ? sink->most_verbose : LogLevel::off;
    return installed_sink.exchange(sink);
}

bool Log::wanted(LogLevel level) const {
    // Loaded once, so the test and the call use the same sink even if another thread replaces it.
    const LogSink* sink = installed_sink;
    return sink && sink->wants(level, target);
}

void Log::write(LogLevel level, fmt::string_view text, fmt::format_args args) const {
    const LogSink* sink = installed_sink;
    // The unformatted text is the kind, so "unknown handle 0x{:08X}" is one kind for all handles,
    // and a refused record is never formatted.
    if (sink && is_admitted(*sink, level, target, {text.data(), text.size()}))
        sink->write(level, target, fmt::vformat(text, args));
}

void Log::write(LogLevel level, std::string_view message) const {
    const LogSink* sink = installed_sink;
    if (sink && is_admitted(*sink, level, target, message)) sink->write(level, target, message);
}

} // namespace base
