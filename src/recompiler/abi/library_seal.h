// Tells a module library whose file is damaged. The system's own loader asks nothing, and dies of it together
// with the program.
#pragma once

#include <filesystem>

#include "base/result.h"

namespace contract {

/// Ends a library that was just linked in a digest of itself, which loaders leave alone.
base::Result<void> seal_library(const std::filesystem::path& path);

/// Without a seal, only whether whole pages are missing, as after a power cut. False for a file that cannot
/// be read.
bool is_damaged(const std::filesystem::path& path);

} // namespace contract
