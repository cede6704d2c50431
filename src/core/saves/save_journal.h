// The saves that a title has committed and its folder does not have yet, each in a file beside the folder
// such as "<save>.2.journal". The file is whole on the disk before the folder changes, and means nothing any
// more once the folder has all of it. Three files take turns, which spares the disk finding a place for each.
#pragma once

#include <filesystem>
#include <memory>

#include "base/result.h"
#include "core/saves/folder_sums.h"

namespace core {

struct SaveJournal {
    /// Later ones have larger ones.
    u64 number = 0;
    /// The one that the folder must have first, unless it has it already.
    u64 follows = 0;
    std::shared_ptr<const SaveLayer> layer;
    /// Of the folder as it is before.
    u64 folder_digest = 0;
    /// Whether the folder may have a part of it. Otherwise a later journal can take its place.
    bool has_begun = false;
};

/// Whether two journals would be in one file.
constexpr bool share_file(u64 number, u64 other) {
    return number % 3 == other % 3;
}

// These two do not wait for the disk.

base::Result<void> write_journal(const std::filesystem::path& save, const SaveJournal& journal);
/// It counts no more.
void drop_journal(const std::filesystem::path& save, u64 number);

/// For the oldest one. Returns when the disk has the save in its folder, and can be called again after a
/// failure or in another run. `untouched` is for the next call.
base::Result<void> finish_journal(const std::filesystem::path& save, const SaveJournal& journal,
                                  FolderSums& untouched);

/// What the last run has left, the oldest first. Those of a folder that somebody has changed since count no
/// more, and neither do damaged ones, of which the folder has nothing.
std::vector<SaveJournal> read_journals(const std::filesystem::path& save);

bool has_journals(const std::filesystem::path& save);
/// Once there are none that count.
void remove_journal_files(const std::filesystem::path& save);

} // namespace core
