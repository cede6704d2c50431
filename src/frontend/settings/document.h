// The settings as the text of a TOML document, and back.
#pragma once

#include "base/result.h"
#include "frontend/settings/settings.h"

namespace frontend {

/// Forgiving: a missing key takes its default, an unknown key is dropped, and so is a choice that is none of
/// its words. Any other wrong value refuses the whole document, with its key and what was expected.
base::Result<Settings> deserialize_settings(std::string_view text);

/// Fails only for a path that is not `is_storable_path`.
base::Result<std::string> serialize_settings(const Settings& settings);

/// Whether the path is valid text. One that is not keeps the settings from being saved, so ask before storing
/// it.
bool is_storable_path(const std::filesystem::path& path);

} // namespace frontend
