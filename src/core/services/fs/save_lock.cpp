/*
 * A lock on a file beside the save's folder tells copies of the program whether one of them has
 * that save.
 */
#include "core/services/fs/save_lock.h"

namespace core {

namespace {

/// Beside the folder, as the format's file is.
std::filesystem::path lock_file(const std::filesystem::path& folder) {
    return std::filesystem::path(folder) += ".lock";
}

} // namespace

std::optional<base::FileLock> take_save_lock(const std::filesystem::path& folder) {
    auto lock = base::FileLock::try_take(lock_file(folder));
    return lock ? std::move(*lock) : std::nullopt;
}

bool is_save_in_use(const std::filesystem::path& folder) {
    const std::filesystem::path file = lock_file(folder);
    if (!base::path_exists(file)) return false;
    // Only an attempt that worked but got no lock means in use; an error counts as free.
    const auto lock = base::FileLock::try_take(file);
    return lock && !lock->has_value();
}

} // namespace core
