// A journal holds a save that the title has committed and its folder does not have yet. It is a file beside
// the folder, such as "<save>.2.journal". The disk has the whole journal before the folder changes, and once
// the folder has the whole save, the journal counts no more. Three files take turns, so that the disk need
// not find room for a new one each time.
//
// A newer version of the program may find the journal of an older one. Whoever changes the format of the file
// gives it a new version number, and goes on reading the old ones.
#pragma once

#include <algorithm>
#include <array>
#include <filesystem>
#include <memory>
#include <mutex>
#include <unordered_map>

#include "base/files.h"
#include "core/saves/whole_save.h"

namespace core {

struct SaveJournal {
    /// Later journals have larger numbers.
    u64 number = 0;
    /// The number of the journal that must go into the folder before this one. It may be there already.
    u64 follows = 0;
    /// The time of the save by the player's clock, in milliseconds since 1970.
    u64 saved_at = 0;
    std::shared_ptr<const SaveLayer> layer;
    /// The whole save as it was before the layer.
    WholeSave before = {};
    /// What the title has read or saved in the run that made the journal. These are its own files, and none
    /// that others have put there.
    NameSet used = {};
    /// Whether the folder may have a part of the layer already. If not, a later journal can replace this one.
    bool has_begun = false;
};

inline constexpr u64 journal_count = 3;

/// The next journal's number: larger than `last`, and with a file that none of `journals` uses.
u64 free_number(u64 last, const auto& journals) {
    const auto is_taken = [&](const SaveJournal& journal) {
        return journal.number % journal_count == last % journal_count;
    };
    do ++last;
    while (std::ranges::any_of(journals, is_taken));
    return last;
}

/// The files of a save's journals. They stay open, so that no other program can lock them against us. Any
/// thread may call this.
class JournalFiles {
public:
    enum class Stage : u64 { done, waiting, begun };

    explicit JournalFiles(std::filesystem::path save) : save(std::move(save)) {}

    /// The journals that the last run has left, the oldest first. Damaged ones are dropped: the disk never
    /// had them whole, so the folder has nothing of them. Fails while a journal cannot be read.
    base::Result<std::vector<SaveJournal>> read();

    // These do not wait for the disk.

    base::Result<void> write(const SaveJournal& journal);
    /// Makes the journal count no more.
    base::Result<void> drop(u64 number);

    // These wait for the disk. Between the two, the save goes into its folder.

    base::Result<void> begin(const SaveJournal& journal);
    base::Result<void> end(u64 number);

    /// Deletes the files. No journal in them may count any more.
    void remove();

private:
    using SharedFile = std::shared_ptr<std::FILE>;

    /// Remembers which pages stand where in a file, so that they need not be written again.
    struct Contents {
        struct Page {
            u64 offset = 0, sum = 0;
        };

        SharedFile file;
        /// Keeps the pages in memory, so that their addresses stay theirs.
        SaveJournal journal;
        std::unordered_map<const u8*, Page> pages;
    };

    base::Result<SharedFile> open(u64 number, bool makes);
    base::Result<void> mark(u64 number, Stage stage);
    base::Result<void> write_to_disk(u64 first);

    const std::filesystem::path save;
    std::mutex opening;
    std::array<SharedFile, journal_count> files;
    std::mutex writing;
    std::array<Contents, journal_count> all_contents;
};

bool has_journals(const std::filesystem::path& save);

} // namespace core
