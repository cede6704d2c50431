// A save that its title has committed, whole, in a file beside its folder such as "<save>.2.journal". A few
// files take turns, and each journal is written over an older one: new names are what a power cut damages
// first. The newest whole one counts alone. An empty one says that the folder has everything.
//
// A journal outlives the program that wrote it, and the next one may be newer: whoever changes its bytes
// gives the format a new version.
#pragma once

#include "core/saves/save_folder.h"

namespace core {

struct SaveJournal {
    bool is_empty() const { return looks.empty(); }

    u64 number = 0;
    /// What the folder may have until it has this save.
    Looks looks;
    TitleSave save;
    /// Which of the files has it.
    u32 place = 0;
};

/// One has the newest journal that the disk surely has, one is just being written to the disk, and one has
/// the title's last save. The next needs another, and Windows refuses those that somebody is reading.
inline constexpr u32 journal_places = 8;

/// Does not wait for the disk. `is_there` says that the journal may have been written before.
base::Result<void> write_journal(const std::filesystem::path& save, const SaveJournal& journal,
                                 bool is_there = false);
/// Returns when the disk has a journal that has been written.
base::Result<void> write_journal_to_disk(const std::filesystem::path& save, const SaveJournal& journal);
/// Writes an empty journal in place of this one, and returns when the disk has it.
base::Result<void> finish_journal(const std::filesystem::path& save, const SaveJournal& journal);

/// The newest whole one that the last run has left, or an empty one. Fails while there is one that cannot be
/// read.
base::Result<SaveJournal> find_journal(const std::filesystem::path& save);

bool has_journals(const std::filesystem::path& save);

/// When the folder has everything. The newest goes last, or an older one would count.
base::Result<void> remove_journals(const std::filesystem::path& save, u32 newest);

} // namespace core
