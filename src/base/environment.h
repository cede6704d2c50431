// What the process was started with, as UTF-8 on every system.
#pragma once

#include <optional>
#include <string>
#include <vector>

namespace base {

#ifdef _WIN32
inline constexpr bool on_windows = true;
#else
inline constexpr bool on_windows = false;
#endif

/// Nothing when the variable is not set; a variable set to nothing gives "".
std::optional<std::string> environment_variable(const std::string& name);

/// The value, untrimmed, of the first of the variables that holds valid text other than white space.
std::optional<std::string> first_given_variable(std::initializer_list<const char*> names);

/// Without a value the variable is removed. Never call this while other threads read the environment.
void set_environment_variable(const std::string& name, const std::optional<std::string>& value);

/// The arguments of `main` after the program's name.
std::vector<std::string> program_arguments(int argc, char** argv);

/// Whether standard error leads nowhere, as for a program that was started by a click.
bool nobody_reads_errors();

/// Whether standard output goes to a person's screen, not to a file or a pipe.
bool output_is_terminal();

} // namespace base
