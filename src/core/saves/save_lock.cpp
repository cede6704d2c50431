#include "core/saves/save_lock.h"

namespace core {

namespace {

/// The lock is a file beside the folder, as the format's is.
std::filesystem::path lock_file(const std::filesystem::path& folder) {
    return std::filesystem::path(folder) += ".lock";
}

} // namespace

base::Result<std::optional<base::FileLock>> lock_save(const std::filesystem::path& folder) {
    return base::FileLock::try_take(lock_file(folder));
}

bool is_save_in_use(const std::filesystem::path& folder) {
    if (!base::path_exists(lock_file(folder))) return false;
    const auto lock = lock_save(folder);
    return lock && !*lock;
}

} // namespace core
