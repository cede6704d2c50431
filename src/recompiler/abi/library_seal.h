// Tells whether a module library's file is damaged. The system's loader doesn't check that, and would crash
// the whole program.
#pragma once

#include <filesystem>

#include "base/result.h"

namespace contract {

/// Appends a digest of the file to a library that was just linked. Loaders ignore it.
base::Result<void> seal_library(const std::filesystem::path& path);

/// Compares the file with its digest. Without one, only looks for whole pages that are missing, as after a
/// power cut. False for a file that cannot be read.
bool is_damaged(const std::filesystem::path& path);

} // namespace contract
