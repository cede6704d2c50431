// What `files.cpp` takes from its system's side, which also has those functions of `files.h` that differ as a
// whole.
#pragma once

#include "base/files.h"

namespace base {

Result<void> write_names_to_disk(const std::filesystem::path& folder);

/// The file must exist.
Result<void> resize(const std::filesystem::path& path, u64 size);

/// A file, a link or an empty folder, whose name is free afterwards. A missing one is fine.
Result<void> remove_entry(const std::filesystem::path& path);

/// The paths directly in a folder, in any order.
Result<std::vector<std::filesystem::path>> read_folder(const std::filesystem::path& path);

/// Where a path leads in the end. It must exist.
Result<std::filesystem::path> follow_links(const std::filesystem::path& path);

} // namespace base
