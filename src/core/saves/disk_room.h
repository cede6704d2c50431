// Tells whether a disk has room for what a title saves. A disk that does not tell its size always has.
#pragma once

#include <filesystem>

#include "base/result.h"

namespace core {

/// The last of the disk's room is left to other programs, which suffer without it: up to `kept_free` bytes,
/// and none for files that are deleted soon, or replace something as large.
base::Result<void> require_room(const std::filesystem::path& folder, u64 bytes, u64 kept_free = 256 << 20);

/// Whether something could not be saved for want of room.
bool is_want_of_room(const base::Error& error);

} // namespace core
