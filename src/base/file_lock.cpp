#include "base/file_lock.h"

#ifdef _WIN32
#include <io.h>
#include <windows.h>
#else
#include <cerrno>
#include <sys/file.h>
#endif

namespace base {
namespace {

/// False only when somebody else has the lock: a file system that knows no locks must not stop the job.
bool lock(std::FILE* file) {
#ifdef _WIN32
    const auto handle = reinterpret_cast<HANDLE>(_get_osfhandle(_fileno(file)));
    return LockFile(handle, 0, 0, 1, 0) || GetLastError() != ERROR_LOCK_VIOLATION;
#else
    return flock(fileno(file), LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK;
#endif
}

} // namespace

Result<std::optional<FileLock>> FileLock::try_take(const std::filesystem::path& path) {
    Result<File> opened = open_file(path, "ab");
    TRY(opened);
    if (!lock(opened->get())) return std::optional<FileLock>{};
    return FileLock(std::move(*opened));
}

} // namespace base
