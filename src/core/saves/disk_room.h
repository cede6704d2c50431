// Whether a disk has room for what a title saves. One that does not tell its size always has.
#pragma once

#include <filesystem>

#include "base/result.h"

namespace core {

/// For what stays. The last of a disk is for other programs, which suffer without it.
base::Result<void> require_room(const std::filesystem::path& folder, u64 bytes);

/// For what goes again soon, or takes the place of something as large.
base::Result<void> require_passing_room(const std::filesystem::path& folder, u64 bytes);

/// Whether it is for want of room that something could not be saved.
bool is_want_of_room(const base::Error& error);

} // namespace core
