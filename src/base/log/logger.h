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

/// Prints the line to standard error, after those of the log. Does not wait until somebody reads it.
void print_error(std::string line);

/// Waits until the log's lines have reached its file and standard error, but for each at most this long. The
/// program does this by itself when it ends.
void flush_log(std::chrono::milliseconds patience = std::chrono::milliseconds{250});

/// Logs a crash: the line after all those that still wait to be written, and the backtrace to the file alone.
void log_crash(std::string_view line, std::string (*backtrace)());

/// Seconds since the logger was installed.
f64 log_seconds();

} // namespace base
