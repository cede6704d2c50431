// Files and folders of those archives that lie in the host's folders, by their paths there. What belongs to
// the running title's save is as the title has it (core/saves/save_keeper.h), all else as the host has it. A
// console without a title has no keeper, and then everything is as the host has it.
#pragma once

#include "core/saves/save_keeper.h"

namespace core::host_entry {

using Path = std::filesystem::path;

/// On the host, `link` means any link. In the save, it means one that leads out of the save, or nowhere.
base::EntryKind kind_of(const SaveKeeper* keeper, const Path& entry);
bool exists(const SaveKeeper* keeper, const Path& entry);
bool is_folder(const SaveKeeper* keeper, const Path& entry);

/// 0 if `file` is missing or a folder.
u64 size_of(const SaveKeeper* keeper, const Path& file);
/// Gives how many bytes were read. That is less than asked for at the end of the file, or if it cannot be
/// read.
size_t read_at(const SaveKeeper* keeper, const Path& file, u64 offset, std::span<u8> destination);
/// In the order of their names.
base::Result<std::vector<FolderEntry>> list(const SaveKeeper* keeper, const Path& folder);

// These fail if the disk has no room for what they make larger.

base::Result<void> write_at(SaveKeeper* keeper, const Path& file, u64 offset, std::span<const u8> bytes);
base::Result<void> set_size(SaveKeeper* keeper, const Path& file, u64 size);
/// The file is all zeros, whatever was there.
base::Result<void> make_file(SaveKeeper* keeper, const Path& file, u64 size);
/// Nothing may be at `folder`.
base::Result<void> make_folder(SaveKeeper* keeper, const Path& folder);
/// Nothing may be at `to`.
base::Result<void> rename(SaveKeeper* keeper, const Path& from, const Path& to);
base::Result<void> remove(SaveKeeper* keeper, const Path& entry);
/// Removes all that is in the folder.
base::Result<void> empty_folder(SaveKeeper* keeper, const Path& folder);

} // namespace core::host_entry
