// Why the operating system refused something, in its own words: "No such file or directory".
#pragma once

#include <system_error>

#include "base/result.h"

namespace base {

/// On Windows the library's own `message()` is in an old code page. This is UTF-8, and in the user's
/// language.
Error reason_of(const std::error_code& code);

/// Success if `code` holds no error.
Result<void> result_of(const std::error_code& code);

/// Why the last call into the operating system failed on this thread.
Error last_system_error();

/// Why the last call into the C library failed. On Windows this takes the system's code, since `errno` cannot
/// tell a file in use from a forbidden one.
Error last_c_library_error();
std::error_code last_c_library_code();

/// These recognise a reason by its text.
bool is_disk_full(const Error& reason);
bool is_access_denied(const Error& reason);
bool is_missing(const Error& reason);
/// Another program has the file open. Only Windows refuses a file for that.
bool is_in_use(const Error& reason);

} // namespace base
