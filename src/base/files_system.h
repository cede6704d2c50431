// What `files.cpp` needs from `files_posix.cpp` and `files_windows.cpp`. These also define the functions of
// `files.h` that have nothing in common on the two systems.
#pragma once

#include "base/files.h"

namespace base {

Result<void> write_names_to_disk(const std::filesystem::path& folder);

/// The file must exist.
Result<void> resize(const std::filesystem::path& path, u64 size);

/// Removes a file, a link or an empty folder, and waits until its name is free. A missing one is fine.
Result<void> remove_entry(const std::filesystem::path& path);

/// The paths directly in a folder, in any order.
Result<std::vector<std::filesystem::path>> read_folder(const std::filesystem::path& path);

/// Where a path leads in the end. It must exist.
Result<std::filesystem::path> follow_links(const std::filesystem::path& path);

} // namespace base
