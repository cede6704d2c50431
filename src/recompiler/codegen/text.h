// Appending lines of C to a growing text. Lines end in a line feed on every system.
#pragma once

#include <string>
#include <utility>

#include <fmt/format.h>

namespace recompiler {

/// A line at the left margin: a label, a directive, a declaration outside a function.
template <class... Args>
void write_line(std::string& out, fmt::format_string<Args...> format, Args&&... args) {
    fmt::memory_buffer line;
    fmt::format_to(fmt::appender(line), format, std::forward<Args>(args)...);
    line.push_back('\n');
    out.append(line.data(), line.size());
}

/// A line inside a function or a table.
template <class... Args>
void write_indented(std::string& out, fmt::format_string<Args...> format, Args&&... args) {
    out += "    ";
    write_line(out, format, std::forward<Args>(args)...);
}

} // namespace recompiler
