// Keeps a title's save whole: whenever the program ends, the next start finds the old save or the new one,
// and never a mixture of both. A save takes three steps:
//
// 1. The title's changes are held in memory (layered_save.h). The disk has nothing of them yet.
// 2. They count as saved once the title commits them, ends by itself, or has changed nothing for two seconds
//    of play. If it never commits, they count after half a minute at the latest. Then they are written into a
//    journal, a file beside the save's folder (save_journal.h), without waiting for the disk.
// 3. A thread puts them from the journal into the folder. If that fails, or the program ends on the way, it
//    is done again from the start, if need be in the title's next run (interrupted_save.h).
//
// A saved state contains the changes that the title had begun by then. After a load, these count only if the
// title goes on to change or commit its save.
//
// A change that the folder could never take, such as one to a write-protected file, fails at once, so that
// the title hears of it. While another copy of the program has the save, all changes go straight into the
// folder.
//
// Each console has one keeper, and only the console's thread calls it.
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
    /// Waits for the threads that read the save or put it into its folder.
    ~SaveKeeper();

    /// The name in `save()` of a file or folder on the host. Nothing for one outside the save, and while the
    /// save is not ours: then the title has the entry as it is on the host.
    std::optional<std::string> name_of(const Path& entry) const {
        return is_ours ? name_in_save(entry) : std::nullopt;
    }
    const LayeredSave& save() const { return layers; }

    using ChangeInSave = std::function<base::Result<void>(LayeredSave& save, const std::string& name)>;
    /// Makes, changes or removes `entry` by calling one of the two: `in_save` if it belongs to the save, else
    /// `on_host`, which changes it at once.
    base::Result<void> change(const Path& entry, const ChangeInSave& in_save,
                              const std::function<base::Result<void>()>& on_host);

    /// False if the disk had no room for the save, or it could not be written: then the old save is there
    /// again.
    bool commit();
    /// For a loaded state, in which the title had `begun` these changes. Those that it had begun before the
    /// load are lost.
    void go_on_with(const SaveLayer& begun);
    /// The title has ended by itself, so the changes that it has begun count.
    void end();

    /// How many bytes the next commit has to write, without files that have changed little.
    u64 large_size() const;

    void end_of_frame();
    /// A message for the player, if there is a new one.
    std::optional<std::string> take_trouble();
    /// Whether another copy of the program had the save when the title first changed it, and still has it.
    bool is_shared() const { return !is_ours && !lock && is_save_in_use(folder); }
    /// Whether the title has begun a save that does not count yet.
    bool is_saving() const { return quiet && !layers.begun.changes.empty(); }

private:
    std::optional<std::string> name_in_save(const Path& entry) const;
    /// Takes the save's lock, and takes up the journals that the last run has left. Fails while these have to
    /// wait: then the title cannot save. While another copy of the program has the lock, this succeeds, but
    /// the save is not ours.
    base::Result<void> claim_save();
    bool settle();
    base::Result<void> write_down(const SaveLayer& begun);
    void show_committed();
    void write_elsewhere_to_disk();
    void want_disk();
    void serve_disk(const std::stop_token& stop);
    base::Result<void> put_into_folder(const SaveJournal& journal, bool has_news);

    const Path folder;
    /// Whether this console has the save. It can have it without a lock where none can be taken: the disk may
    /// have been made read-only.
    bool is_ours = false;
    std::optional<base::FileLock> lock;
    /// Why the journals of the last run could not be taken up at the start. The title has seen the folder
    /// without them, so nothing that this run saves may lie over them.
    std::optional<base::Error> missed;

    // Only the console's thread uses these.
    LayeredSave layers;
    /// Frames since the title last changed its save. Nothing before its first change after the start or after
    /// a state was loaded.
    std::optional<u32> quiet;
    /// `age` counts the frames since the title began to save. `idle_age` counts those after a load, until the
    /// title goes on with the save that the state had begun.
    u32 age = 0, idle_age = 0;
    bool ever_committed = false;
    /// Files and folders that the title has changed on the host. Every few `frames`, these are flushed to the
    /// disk.
    std::set<Path> unwritten_elsewhere;
    u32 frames = 0;
    u64 last_number = 0;
    /// The whole save as the title has last committed it. At the start, another thread reads it from the
    /// folder.
    WholeSave whole;
    std::future<WholeSave> first_whole;

    // Both the console's thread and `writer` use these.
    JournalFiles files{folder};
    std::mutex mutex;
    std::condition_variable_any wake;
    /// Whether there was anything to save since `writer` last looked.
    bool has_news = false;
    /// The saves that the folder does not have yet, the oldest first.
    std::deque<SaveJournal> journals;
    std::optional<std::string> trouble;

    /// Only `writer` uses this: the number of the journal that the disk has, marked as begun.
    u64 begun_number = 0;
    /// Comes last, so that the thread ends before the members that it uses are destroyed.
    std::jthread writer;
};

} // namespace core
