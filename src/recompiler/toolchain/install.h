// Where a title's library is built, and how it gets from there to where the runtime looks for it.
#pragma once

#include <filesystem>

#include "base/result.h"

namespace recompiler {

// The two functions below only form paths.

/// The folder for everything that can be deleted after use.
std::filesystem::path work_root();
/// Holds a title's sources, objects and freshly linked library.
std::filesystem::path work_dir(u64 program_id);

/// Renames `fresh` to `target`, even while a program has the old library loaded. A failure leaves the old one
/// in place.
base::Result<void> replace_library(const std::filesystem::path& fresh, const std::filesystem::path& target);

/// Gives the installed library's path. A program that has the old library loaded goes on with it, and a
/// failure leaves the old one in place.
base::Result<std::filesystem::path> install_library(const std::filesystem::path& built, u64 program_id);

} // namespace recompiler
