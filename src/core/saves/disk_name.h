// Tells whether a save's disk takes a name that the title has chosen. Each file system refuses other names.
#pragma once

#include <filesystem>

#include "base/result.h"

namespace core {

/// Tries the name beside the save's folder, and never in it.
base::Result<void> require_name(const std::filesystem::path& save, std::string_view name);

} // namespace core
