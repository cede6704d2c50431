#include "base/log/log.h"

namespace base {
namespace {

std::atomic<const LogSink*> installed_sink = nullptr;

} // namespace

const LogSink* set_log_sink(const LogSink* sink) {
    Log::most_verbose = sink ? sink->most_verbose : LogLevel::off;
    return installed_sink.exchange(sink);
}

bool Log::wanted(LogLevel level) const {
    const LogSink* sink = installed_sink;
    return sink && sink->wants(level, target);
}

void Log::write(LogLevel level, fmt::string_view text, fmt::format_args args) const {
    if (const LogSink* sink = installed_sink) sink->write(level, target, fmt::vformat(text, args));
}

} // namespace base
