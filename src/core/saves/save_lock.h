// The lock that tells who has a title's save. The console that runs the title holds it from when the save
// first exists until the console is switched off. Another copy of the program, or another console in this
// one, does not get it.
#pragma once

#include <filesystem>
#include <optional>

#include "base/file_lock.h"

namespace core {

/// Takes the lock of the save in `folder` for a console. Nothing while somebody else has it, and a failure
/// where nobody can have it, as on a read-only disk.
base::Result<std::optional<base::FileLock>> lock_save(const std::filesystem::path& folder);

/// Whether some console has the lock. Changes nothing.
bool is_save_in_use(const std::filesystem::path& folder);

} // namespace core
