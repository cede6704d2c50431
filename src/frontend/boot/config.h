// What the front end's state says about the console that is to be booted.
#pragma once

#include "frontend/app.h"

namespace frontend {

/// The configuration by the command line and the settings in force for this boot. The region and the extras,
/// which only a title's files can tell, keep their defaults.
core::BootConfig boot_config_from_app(const App& app, const Settings& in_force);

/// The folder of the saves and the SD card.
std::filesystem::path user_dir(const std::optional<std::filesystem::path>& data_dir);

} // namespace frontend
