// Text for standard output and standard error. A stream that is closed or full is no reason to stop: errors
// are ignored.
#pragma once

#include <cstdio>
#include <string_view>

namespace base {

/// Makes both streams carry the same bytes on every system: UTF-8, with plain "\n" line ends. From then on
/// a reader that goes away does not end the program. Call it before any file is opened.
void prepare_console();

/// For a program with a window. After a double click Windows gives it a console of its own, which would stand
/// beside that window, and end the program when somebody closes it. Streams to files and pipes live on.
void close_own_console();

/// Whether the stream goes to a terminal that understands colour codes.
bool shows_colors(std::FILE* stream);

void print_text(std::FILE* stream, std::string_view text);

/// Writes without taking the stream's lock. This is for an unbuffered stream whose reader may never read: a
/// writer that waits with the lock would keep the program from ending.
void write_past_lock(std::FILE* stream, std::string_view text);

/// Writes the line and its end at once, so that lines of different threads do not mix.
void print_line(std::FILE* stream, std::string_view line);

} // namespace base
