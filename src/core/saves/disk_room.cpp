#include "core/saves/disk_room.h"

#include <algorithm>

#include "base/system_error.h"

namespace core {

namespace {

/// An error of its own for files larger than the whole disk. The title is told that the disk is full, but the
/// rest of its save still counts.
base::Error larger_than_disk() {
    return base::reason_of(std::make_error_code(std::errc::file_too_large));
}

} // namespace

base::Result<void> require_room(const std::filesystem::path& folder, u64 bytes, u64 kept_free) {
    // A file that the title must not reach has an empty path. Opening it fails later, but Windows' library
    // would throw here.
    if (folder.empty()) return {};
    std::error_code unknown;
    const auto disk = std::filesystem::space(folder, unknown);
    if (unknown || disk.capacity == 0) return {};
    if (bytes > disk.capacity) return larger_than_disk();
    if (bytes + std::min<u64>(kept_free, disk.capacity / 16) <= disk.available) return {};
    return base::reason_of(std::make_error_code(std::errc::no_space_on_device));
}

bool is_want_of_room(const base::Error& error) {
    return base::is_disk_full(error) || error == larger_than_disk();
}

} // namespace core
