// The settings as the text of a TOML document, and back.
#pragma once

#include "base/result.h"
#include "frontend/settings/settings.h"

namespace frontend {

struct SettingsDocument {
    Settings settings;
    /// What could not be read, so that its settings have their defaults: the line, the key and what was
    /// expected.
    std::vector<base::Error> faults;
};

/// Forgiving: a missing key takes its default, an unknown key is dropped, and so is a choice that is none of
/// its words. Any other wrong value or line is a fault, and does not affect the others.
SettingsDocument deserialize_settings(std::string_view text, const Settings& defaults = {});

/// Fails only for a path that is not `is_storable_path`.
base::Result<std::string> serialize_settings(const Settings& settings);

/// Whether the path is valid text. One that is not keeps the settings from being saved, so ask before storing
/// it.
bool is_storable_path(const std::filesystem::path& path);

} // namespace frontend
