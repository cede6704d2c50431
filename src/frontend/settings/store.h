// The settings file. It is read once at start-up and written whole after every change, on the main thread.
// Nothing here fails towards the caller: trouble goes to the log, and no failure costs the user the file.
#pragma once

#include "frontend/settings/settings.h"

namespace frontend {

/// "settings.toml" in the user's data folder, whatever `--data` says. Without such a folder nothing is read
/// or saved.
std::optional<std::filesystem::path> settings_path();

/// The defaults when there is no file, and when it cannot be used; then a copy is kept as
/// "settings.toml.bad".
Settings load_settings();

/// Leaves alone a file that `load_settings` could neither use nor keep a copy of.
void save_settings(const Settings& settings);

} // namespace frontend
