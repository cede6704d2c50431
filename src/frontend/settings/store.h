// The settings file. It is read once at start-up and brought up to date after every change. Nothing here
// fails towards the caller: trouble goes to the log, and neither a failure nor a power cut costs the user the
// file.
#pragma once

#include "frontend/settings/settings.h"

namespace frontend {

/// "settings.toml" in the user's data folder, whatever `--data` says. Without such a folder nothing is read
/// or saved.
std::optional<std::filesystem::path> settings_path();

struct LoadedSettings {
    Settings settings;
    /// Says in the window that some of the file could not be read, and where that is kept.
    std::optional<std::string> notice;
};

/// What the file lacks, and what cannot be read, has its default. A file with such faults is kept under a
/// name of its own, "settings.toml.bad" or the next that is free, and written anew without them.
LoadedSettings load_settings();

/// Writes what was changed here since the last time, and leaves the rest to other copies of the program that
/// share the file. A file that could neither be read nor copied is left alone. A thread does it soon, so that
/// no frame waits for the disk.
void save_settings(const Settings& settings);
/// Before the program ends: waits until the disk has every change, and tries again what could not be written.
void finish_saving_settings();
/// Gives one text for each file in which a save found something that could not be read.
std::optional<std::string> take_settings_notice();

} // namespace frontend
