// The calling thread's stack as text, for crash reports.
#pragma once

#include <string>

namespace base {

/// One frame a line, innermost first, with no line end after the last. Every frame has its module and its
/// offset in it, which `addr2line` turns into a place; on Linux the function and its source line are looked
/// up at once.
std::string backtrace_text();

} // namespace base
