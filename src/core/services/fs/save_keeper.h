// Sees to it that a title's save is the old one or the new one, and that it reaches the disk. What the title
// writes counts from its commit on, or once it has changed nothing for two seconds of play; if the program
// ends before that, the title's next start finds the old save (save_undo.h). While another copy of the
// program has the save, everything counts at once.
//
// A console has one keeper, which its own thread calls. A thread of the keeper's waits for the disk.
#pragma once

#include <condition_variable>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <thread>

#include "core/services/fs/save_lock.h"
#include "core/services/fs/save_undo.h"

namespace core {

class SaveKeeper {
public:
    /// Takes back what the title's last run left unfinished.
    explicit SaveKeeper(std::filesystem::path save);

    /// Runs `operation`, which makes, changes or removes `entry`. Outside the save everything counts at once,
    /// and only has to reach the disk. A large file costs less when no more than `part` of it changes.
    base::Result<void> change(const std::filesystem::path& entry, InPlace in_place,
                              const std::function<base::Result<void>()>& operation,
                              std::optional<FilePart> part = {});
    /// Gives `from` a free name.
    base::Result<void> rename(const std::filesystem::path& from, const std::filesystem::path& to);

    /// False when a part of the save found no room on the disk: then the old one is there again.
    bool commit();
    /// The title will not finish its save, for another state of it was loaded.
    void abandon();

    /// Of the large files that the save which has begun has changed.
    u64 large_size();

    void end_of_frame();
    /// Whether somebody else had the save when the title first changed it, and still has it.
    bool is_shared() const { return !lock && is_save_in_use(save); }
    /// Whether a save has begun that does not count yet.
    bool is_saving() const { return is_open; }
    /// Once the title will not run on: what it has left alone for so long counts, unless it commits its
    /// saves.
    void settle_if_quiet(u32 frames);

private:
    using Path = std::filesystem::path;

    bool is_in_save(const Path& entry) const;
    bool take_lock();
    base::Result<void> keep(const Path& entry, InPlace in_place);
    base::Result<void> open_step();
    void give_up(const base::Error& reason);
    void note_missing(const Path& entry, std::optional<FilePart> part);
    void note_written(const Path& entry, std::optional<FilePart> part);
    bool settle();
    void note_unwritten(const UndoStep& step);
    void take_open_step_back();

    void want_disk();
    void serve_disk(const std::stop_token& stop);
    std::set<Path> names_to_write() const;
    base::Result<void> write_save(const std::set<Path>& names);
    std::optional<base::File> open_as_written(const Path& name);
    void forget_written_steps();
    std::set<Path> large_files() const;

    const Path save;
    std::optional<base::FileLock> lock;

    // For the console's thread alone.
    u32 quiet = 0, age = 0;
    bool ever_committed = false;
    /// The old save cannot be kept until the next commit.
    bool unprotected = false;
    /// What has found no room since the last commit, and from where on.
    std::map<Path, u64> missing;

    // For both threads.
    std::mutex mutex;
    std::condition_variable_any wake, progress;
    bool has_work = false;
    /// The oldest first. While `is_open`, the last one is that of the save which has begun; only the
    /// console's thread changes this.
    std::vector<UndoStep> steps;
    bool is_open = false;
    u64 last_number = 0;
    /// Up to this step, the save is on its way to the disk.
    u64 writing = 0;
    /// The names in the save whose contents may not be on the disk, with the last step that changed each.
    std::map<Path, u64> unwritten;
    std::set<Path> unwritten_elsewhere;
    SaveCopies copies;

    /// Ends before the rest goes.
    std::jthread writer;
};

} // namespace core
