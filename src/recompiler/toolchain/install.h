// Where a title's library is built, and how it gets from there to where the runtime looks for it.
#pragma once

#include <filesystem>

#include "base/result.h"

namespace recompiler {

// These only form paths.

/// For all that can be thrown away once it is used.
std::filesystem::path work_root();
/// Holds a title's sources, objects and freshly linked library.
std::filesystem::path work_dir(u64 program_id);

/// Renames `fresh` to `target`, also while a program has that loaded. A failure leaves the old one in place.
base::Result<void> replace_library(const std::filesystem::path& fresh, const std::filesystem::path& target);

/// Gives the installed library's path. A program that has the old library loaded goes on with it, and a
/// failure leaves the old one in place.
base::Result<std::filesystem::path> install_library(const std::filesystem::path& built, u64 program_id);

} // namespace recompiler
