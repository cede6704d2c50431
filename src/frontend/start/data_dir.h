// The data directory, where a run keeps what it writes: saves, logs, states. The settings file has its own
// place.
#pragma once

#include "frontend/command_line.h"

namespace frontend {

/// `--data` as it was given, else the user's data folder, if the system has one.
std::optional<std::filesystem::path> choose_data_dir(const CommandLine& args);

/// These two log a failure, and give what the window tells of it. They also fail if the folder or file exists
/// but cannot be written to.
std::optional<std::string> make_data_dir(const std::filesystem::path& data_dir);
std::optional<std::string> check_settings_file();

/// Older versions kept the saves in "user" in the working directory. While the data directory has no "user"
/// of its own, this copies that one in, whole or not at all, and logs how it went. The old saves are never
/// changed.
void migrate_user_folder(const std::filesystem::path& data_dir);

} // namespace frontend
