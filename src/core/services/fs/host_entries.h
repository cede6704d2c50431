// The entries of the archives that lie in the host's folders, by their paths there. Those of the running
// title's save are as the title has them (core/saves/save_keeper.h), all others as the host has them. Without
// a keeper, which a console without a title lacks, they all are.
#pragma once

#include "core/saves/save_keeper.h"

namespace core::host_entry {

using Path = std::filesystem::path;

/// Only a `link` on the host is one that may lead anywhere; in the save it leads out of that, or nowhere.
base::EntryKind kind_of(const SaveKeeper* keeper, const Path& entry);
bool exists(const SaveKeeper* keeper, const Path& entry);
bool is_folder(const SaveKeeper* keeper, const Path& entry);

/// 0 for what is no file.
u64 size_of(const SaveKeeper* keeper, const Path& file);
/// A read never fails: it is short.
size_t read_at(const SaveKeeper* keeper, const Path& file, u64 offset, std::span<u8> destination);
/// In the order of the names' bytes. A `link` is one to a folder.
base::Result<std::vector<FolderEntry>> list(const SaveKeeper* keeper, const Path& folder);

// What makes something larger needs room on the disk.

base::Result<void> write_at(SaveKeeper* keeper, const Path& file, u64 offset, std::span<const u8> bytes);
base::Result<void> set_size(SaveKeeper* keeper, const Path& file, u64 size);
/// All zeros, whatever was there.
base::Result<void> make_file(SaveKeeper* keeper, const Path& file, u64 size);
/// In place of nothing.
base::Result<void> make_folder(SaveKeeper* keeper, const Path& folder);
/// To a free name.
base::Result<void> rename(SaveKeeper* keeper, const Path& from, const Path& to);
base::Result<void> remove(SaveKeeper* keeper, const Path& entry);
/// All that is in it.
base::Result<void> empty_folder(SaveKeeper* keeper, const Path& folder);

} // namespace core::host_entry
