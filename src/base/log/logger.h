// The program's own log sink: it filters records, shows them on standard error and keeps them in the journal.
// MORVEK_LOG holds the filter (see `filter.h`); MORVEK_LOG_STYLE is "always" or "never" to force or forbid
// colours.
#pragma once

#include <chrono>

#include "base/log/journal.h"

namespace base {

/// Does nothing the second time.
void install_logger();

/// The process's journal. It is never destroyed, so a thread may log, or crash, while the program ends.
Journal& journal();

/// A line of its own on standard error, after those of the log. The caller does not wait until somebody reads
/// it.
void print_error(std::string line);

/// Waits for the log's file and for standard error, for a moment each. The program's end does so by itself.
void flush_log(std::chrono::milliseconds patience = std::chrono::milliseconds{250});

/// Writes a crash's line after all that waits, and the backtrace to the file alone.
void log_crash(std::string_view line, std::string (*backtrace)());

/// Seconds since the logger was installed.
f64 log_seconds();

} // namespace base
