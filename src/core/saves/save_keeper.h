// A title's save is the old one or the new one, and whole, whenever the program ends:
//
// 1. What the title changes is held in memory (layered_save.h). The disk has nothing of it.
// 2. It counts once the title commits it, or has changed nothing for two seconds of play. Then it goes into
//    one file beside the save's folder (save_journal.h), without waiting for the disk. What a saved state had
//    begun counts only once the title goes on with it.
// 3. A thread takes it from there into the folder. After a failure, or when the program has ended on the way,
//    that begins again from the start, if need be in the title's next run (interrupted_save.h).
//
// What can never go into the folder, such as a file that nobody may write, the title hears of when it first
// changes it. While another copy of the program has the save, everything goes into the folder at once.
//
// A console has one keeper, which its own thread calls.
#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <future>
#include <mutex>
#include <optional>
#include <thread>

#include "core/saves/layered_save.h"
#include "core/saves/save_journal.h"
#include "core/saves/save_lock.h"

namespace core {

class SaveKeeper {
    using Path = std::filesystem::path;

public:
    explicit SaveKeeper(Path folder);
    /// Once it is gone, nobody has a file of the save open.
    ~SaveKeeper();

    /// What an entry of the host is called in `save()`. Nothing for one that is not in the save, and while
    /// somebody else has that: then it is as the host has it.
    std::optional<std::string> name_of(const Path& entry) const {
        return is_ours ? name_in_save(entry) : std::nullopt;
    }
    const LayeredSave& save() const { return layers; }

    using ChangeInSave = std::function<base::Result<void>(LayeredSave& save, const std::string& name)>;
    /// Makes, changes or removes `entry` in one of these two ways. What changes on the host counts at once,
    /// and only has to reach the disk.
    base::Result<void> change(const Path& entry, const ChangeInSave& in_save,
                              const std::function<base::Result<void>()>& on_host);

    /// False when there was no room on the disk: then the old save is there again.
    bool commit();
    /// The title goes on from a state in which it had begun this save. The one that it has begun now is lost.
    void go_on_with(const SaveLayer& begun);
    /// The title has ended by itself, so what it has begun counts.
    void end();

    /// Of the large files that the save which has begun has changed.
    u64 large_size() const;

    void end_of_frame();
    /// What the player should know since the last call.
    std::optional<std::string> take_trouble();
    /// Whether somebody else had the save when the title first changed it, and still has it.
    bool is_shared() const { return !is_ours && !lock && is_save_in_use(folder); }
    /// Whether the title has begun a save that does not count yet.
    bool is_saving() const { return quiet && !layers.begun.changes.empty(); }

private:
    std::optional<std::string> name_in_save(const Path& entry) const;
    /// Gets the lock, and with it what the last run has left. Fails while that must wait, and the title
    /// cannot save. While somebody else has the save, it is not ours either.
    base::Result<void> claim_save();
    bool settle();
    base::Result<void> write_down(const SaveLayer& begun);
    void show_committed();
    void write_elsewhere_to_disk();
    void want_disk();
    void serve_disk(const std::stop_token& stop);
    base::Result<void> put_into_folder(const SaveJournal& journal, bool has_news);

    const Path folder;
    /// Also without a lock, where nobody can have one: the disk may have been made read-only.
    bool is_ours = false;
    std::optional<base::FileLock> lock;
    /// Why the last save could not be had at the start. The title has seen the folder without it, so nothing
    /// that this run saves may lie over it.
    std::optional<base::Error> missed;

    // For the console's thread alone.
    LayeredSave layers;
    /// Frames since the title last changed its save. Nothing until it goes on with what a state had begun.
    std::optional<u32> quiet;
    /// Frames since the save began, and since a state brought one with which the title has not gone on.
    u32 age = 0, idle_age = 0;
    bool ever_committed = false;
    /// What the title has changed outside its save, and the frames by which that is gathered.
    std::set<Path> unwritten_elsewhere;
    u32 frames = 0;
    u64 last_number = 0;
    /// As the title has committed it. At first another thread reads it.
    WholeSave whole;
    std::future<WholeSave> first_whole;

    // For both threads.
    JournalFiles files{folder};
    std::mutex mutex;
    std::condition_variable_any wake;
    /// Since the thread last looked.
    bool has_news = false;
    /// The oldest first. Only the thread takes one away.
    std::deque<SaveJournal> journals;
    std::optional<std::string> trouble;

    /// For the thread alone: the journal of which the disk knows that it has begun.
    u64 begun_number = 0;
    /// Ends before the rest goes.
    std::jthread writer;
};

} // namespace core
