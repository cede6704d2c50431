/*
 * Carries out the system's part of the file functions on POSIX, through the C++ library where it
 * suffices and direct system calls elsewhere. An open file can be renamed or removed here, so
 * nothing has to wait for other programs or ask for special sharing. Failures come back as the
 * system's reason, taken from `errno` or an error code right after the call.
 */
#ifndef _WIN32

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "base/files_system.h"
#include "base/system_error.h"

namespace base {

Result<File> open_file(const std::filesystem::path& path, std::string_view mode) {
    // The added 'e' closes the file when a child process starts another program: "rb" becomes
    // "rbe". The view need not end in a null character, hence the string.
    File file(std::fopen(path.c_str(), (std::string(mode) + 'e').c_str()));
    if (!file) return last_system_error();
    return file;
}

Result<File> create_movable_file(const std::filesystem::path& path) {
    return open_file(path, "wb");
}

Result<File> open_movable_file(const std::filesystem::path& path) {
    // Reading is enough, since `fsync` also takes a descriptor that was opened for reading.
    return open_file(path, "rb");
}

bool seek_file(std::FILE* file, u64 offset) {
    return fseeko(file, static_cast<off_t>(offset), SEEK_SET) == 0;
}

Result<void> write_to_disk(std::FILE* file) {
    // Some file systems cannot do this, and answer EINVAL.
    if (fsync(fileno(file)) != 0 && errno != EINVAL) return last_system_error();
    return {};
}

Result<void> write_names_to_disk(const std::filesystem::path& folder) {
    // A folder can be opened for reading only. Nothing is read from the stream; it just provides
    // the descriptor for `fsync`.
    const auto opened = open_file(folder, "r");
    TRY(opened);
    return write_to_disk(opened->get());
}

Result<void> resize(const std::filesystem::path& path, u64 size) {
    std::error_code code;
    std::filesystem::resize_file(path, size, code);
    return result_of(code);
}

Result<u64> time_of_last_write(const std::filesystem::path& path) {
    std::error_code code;
    const auto time = std::filesystem::last_write_time(path, code);
    TRY(result_of(code));
    // A time before the clock's epoch has a negative count, which wraps to a large number. Equal
    // times still give equal numbers.
    return static_cast<u64>(time.time_since_epoch().count());
}

u64 size_on_disk(const std::filesystem::path& path) {
    // `st_blocks` counts units of 512 bytes, whatever block size the file system uses: 8 of them
    // are 4096 bytes.
    constexpr u64 block_size = 512;
    struct stat status;
    return stat(path.c_str(), &status) == 0 ? u64(status.st_blocks) * block_size : 0;
}

Result<void> rename_file(const std::filesystem::path& from, const std::filesystem::path& to) {
    std::error_code code;
    // The new file takes the name in one step, so `to` is never missing in between. It fails
    // across file systems.
    std::filesystem::rename(from, to, code);
    return result_of(code);
}

Result<void> remove_entry(const std::filesystem::path& path) {
    std::error_code code;
    // This removes a link itself, not its target, and reports no error for a missing path. The
    // name is free at once.
    std::filesystem::remove(path, code);
    return result_of(code);
}

Result<void> require_write_access(const std::filesystem::path& path) {
    // `AT_EACCESS` asks for the effective user, whose rights count when a file is opened; plain
    // `access` asks for the real one.
    if (path_exists(path) && faccessat(AT_FDCWD, path.c_str(), W_OK, AT_EACCESS) != 0)
        return last_system_error();
    return {};
}

void copy_access(const std::filesystem::path& from, const std::filesystem::path& to) {
    struct stat status;
    if (stat(from.c_str(), &status) != 0) return;
    // Only root may give a file away, but most may change its group.
    if (chown(to.c_str(), status.st_uid, status.st_gid) != 0)
        std::ignore = chown(to.c_str(), static_cast<uid_t>(-1), status.st_gid);
    // The permissions come last, because a change of owner can clear the set-user-ID and
    // set-group-ID bits.
    std::ignore = chmod(to.c_str(), status.st_mode);
}

Result<EntryKind> find_entry(const std::filesystem::path& path) {
    constexpr int answers[] = {ENOENT, ENOTDIR, EACCES, ELOOP, ENAMETOOLONG, EINVAL};
    std::error_code code;
    const auto status = std::filesystem::symlink_status(path, code);
    // These codes count as an answer that nothing can be reached there. Others, such as EIO, say
    // nothing about the entry, and are returned as errors by the next line.
    if (std::ranges::find(answers, code.value()) != std::end(answers)) return EntryKind::none;
    TRY(result_of(code));
    if (std::filesystem::is_symlink(status)) return EntryKind::link;
    return std::filesystem::is_directory(status) ? EntryKind::folder : EntryKind::file;
}

Result<std::vector<std::filesystem::path>> read_folder(const std::filesystem::path& path) {
    std::vector<std::filesystem::path> entries;
    std::error_code code;
    // An error while stepping ends the loop as well, and the check after it then drops the partial
    // list.
    for (std::filesystem::directory_iterator at(path, code), end; !code && at != end; at.increment(code))
        entries.push_back(at->path());
    TRY(result_of(code));
    return entries;
}

Result<std::filesystem::path> follow_links(const std::filesystem::path& path) {
    std::error_code code;
    // `canonical` resolves every link and "..", and fails if any part of the path is missing.
    std::filesystem::path end = std::filesystem::canonical(path, code);
    TRY(result_of(code));
    return end;
}

} // namespace base

#endif
