// Whether a save's disk takes a name that its title has chosen. Each file system refuses others.
#pragma once

#include <filesystem>

#include "base/result.h"

namespace core {

/// Leaves nothing in the save's folder, at no moment.
base::Result<void> require_name(const std::filesystem::path& save, std::string_view name);

} // namespace core
