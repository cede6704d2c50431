// Tells whether a disk has room for what a title saves. A disk that does not tell its size always has.
#pragma once

#include <filesystem>

#include "base/result.h"

namespace core {

/// For files that stay on the disk. This leaves the last of its room to other programs, which suffer without
/// it.
base::Result<void> require_room(const std::filesystem::path& folder, u64 bytes);

/// For files that are deleted soon, or replace something as large.
base::Result<void> require_passing_room(const std::filesystem::path& folder, u64 bytes);

/// Whether something could not be saved for want of room.
bool is_want_of_room(const base::Error& error);

} // namespace core
