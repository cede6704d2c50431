// Reads a save from its folder, and writes it there. Each file is written anew under a passing name, and gets
// its own name once the disk has it. So no file is ever half old and half new.
#pragma once

#include <set>

#include "core/saves/title_save.h"

namespace core {

/// For each name, every look that the folder's entry may have while saves are on their way into the folder.
using Looks = ByName<std::set<Look>>;

/// Reads up to `max_size` bytes into memory: as much as the largest save of any console had. Other files stay
/// on the disk, and those that are not in `only`. Fails while the disk does not answer.
base::Result<TitleSave> read_save(const std::filesystem::path& folder, u64 max_size = 16 << 20,
                                  const Looks* only = nullptr);

/// Changes whenever something changes in the folder, and is quicker than reading it all.
u64 stamp_of_save(const std::filesystem::path& folder);

/// Replaces every entry of the folder that may differ from the save's. Returns when the disk has all of them,
/// and can be called again after a failure.
base::Result<void> put_into_folder(const TitleSave& save, const Looks& looks,
                                   const std::filesystem::path& folder);

/// Where the new file is written before it replaces `file`. If it exists, that was interrupted, and on a full
/// disk `file` may be missing.
std::filesystem::path passing_path(const std::filesystem::path& file);

} // namespace core
