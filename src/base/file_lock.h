// Keeps two programs, or two threads, from doing one job at once. The system lets go of the lock however
// its holder ends, so the file that stays behind means nothing.
#pragma once

#include <filesystem>
#include <optional>

#include "base/files.h"

namespace base {

class FileLock {
public:
    /// Creates the file when it is missing. Does not wait: gives nothing when somebody else holds it.
    static Result<std::optional<FileLock>> try_take(const std::filesystem::path& path);

private:
    explicit FileLock(File locked) : file(std::move(locked)) {}

    File file;
};

} // namespace base
