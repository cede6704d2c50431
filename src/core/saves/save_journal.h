// The saves that a title has committed and its folder does not have yet, each in a file beside the folder
// such as "<save>.2.journal". The file is whole on the disk before the folder changes, and means nothing any
// more once the folder has all of it. Three files take turns, which spares the disk finding a place for each.
//
// A journal outlives the program that wrote it, and the next one may be newer: whoever changes its bytes
// gives the format a new version, and reads the old ones.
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
    /// Later ones have larger ones.
    u64 number = 0;
    /// The one that the folder must have first, unless it has it already.
    u64 follows = 0;
    /// By the player's clock, in milliseconds since 1970.
    u64 saved_at = 0;
    std::shared_ptr<const SaveLayer> layer;
    /// The save without the layer.
    WholeSave before = {};
    /// What the title has read or saved in this run: its own files, and none that something else has put
    /// there.
    NameSet used = {};
    /// Whether the folder may have a part of it. Otherwise a later journal can take its place.
    bool has_begun = false;
};

inline constexpr u64 journal_count = 3;

/// For the next one: after `last`, and in no file that one of them has.
u64 free_number(u64 last, const auto& journals) {
    const auto is_taken = [&](const SaveJournal& journal) {
        return journal.number % journal_count == last % journal_count;
    };
    do ++last;
    while (std::ranges::any_of(journals, is_taken));
    return last;
}

/// Once opened, a file stays open: other programs then can read it, but not keep it for themselves. For any
/// thread.
class JournalFiles {
public:
    enum class Stage : u64 { done, waiting, begun };

    explicit JournalFiles(std::filesystem::path save) : save(std::move(save)) {}

    /// What the last run has left, the oldest first. Damaged ones, of which the folder has nothing, count no
    /// more. Fails while there is one that cannot be read.
    base::Result<std::vector<SaveJournal>> read();

    // These do not wait for the disk.

    base::Result<void> write(const SaveJournal& journal);
    /// It counts no more.
    base::Result<void> drop(u64 number);

    // These do. In between, the save goes into its folder.

    base::Result<void> begin(const SaveJournal& journal);
    base::Result<void> end(u64 number);

    /// Once there are none that count.
    void remove();

private:
    using SharedFile = std::shared_ptr<std::FILE>;

    /// What stands where in a file, so that it need not be written again.
    struct Contents {
        struct Page {
            u64 offset = 0, sum = 0;
        };

        SharedFile file;
        /// Keeps the pages.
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
