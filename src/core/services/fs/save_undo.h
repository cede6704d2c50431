// Takes a title's save back to where it was. Each save that the title begins is a step with a folder of its
// own in "<save>.undo", which holds what the title has changed or deleted as it was, and the names of what is
// new. No entry changes where it lies: it moves into the step, and a copy takes its place. So a power cut
// does no harm as long as the disk keeps the order in which names changed, which every one with a journal
// does.
//
//   old/     what the title has changed or deleted, under its names
//   new/     an empty file for each name that is new
//   since    older than anything that the title has written in this step
//   until    dated no earlier than all of that
//   sums     once the save is whole: the checksums of what is not known to be on the disk yet
#pragma once

#include <filesystem>
#include <set>

#include "base/result.h"
#include "core/services/fs/save_copies.h"

namespace core {

struct UndoStep {
    /// The save's folder, and this step's.
    std::filesystem::path save, folder;
    /// Later steps have larger ones.
    u64 number = 0;
    /// Whatever the title has made or changed; of a new folder only the folder itself. Names begin with that
    /// of the save's folder or its format file.
    std::set<std::filesystem::path> old_names, new_names;
    std::filesystem::file_time_type last_change;
};

/// What a change finds in an entry's place.
enum class InPlace { copy, nothing };

std::filesystem::path undo_folder(const std::filesystem::path& save);

base::Result<UndoStep> begin_undo_step(const std::filesystem::path& save, u64 number);

/// Before `entry` changes: the save's folder, its format file or anything in the folder. After a failure the
/// save is as it was.
base::Result<void> keep_entry(UndoStep& step, const std::filesystem::path& entry, InPlace in_place,
                              SaveCopies& copies);
/// After it has changed.
void note_change(UndoStep& step, const std::filesystem::path& entry);

/// The files that `name` stands for in a folder: itself, or all that it holds.
std::set<std::filesystem::path> files_of(const std::filesystem::path& folder,
                                         const std::filesystem::path& name);

/// From now on the save counts as long as all of these files are as they are now.
base::Result<void> write_sums(const UndoStep& step, const std::set<std::filesystem::path>& names,
                              SaveCopies& copies);
std::filesystem::path sums_file(const UndoStep& step);

base::Result<void> take_back(const UndoStep& step);
/// Lets the save stay as it is. What the step keeps may then be taken out of it.
void release_step(const UndoStep& step);
/// Releases and removes it.
void forget_step(const UndoStep& step);

/// Before the title starts: takes back what it left unfinished, unless somebody has put another save there
/// since.
void undo_interrupted_save(const std::filesystem::path& save);

} // namespace core
