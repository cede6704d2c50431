// Whose save data it is: the console that runs a title has the lock from the first time that the save exists
// until it is switched off. Another copy of the program, or another console of this one, does not get it.
#pragma once

#include <filesystem>
#include <optional>

#include "base/file_lock.h"

namespace core {

/// For the console itself. Nothing while somebody else has the lock of the save in `folder`, and a failure
/// where nobody can have it.
base::Result<std::optional<base::FileLock>> lock_save(const std::filesystem::path& folder);

/// For whoever is about to start the title. Changes nothing.
bool is_save_in_use(const std::filesystem::path& folder);

} // namespace core
