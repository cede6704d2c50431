// A title's save is the old one or the new one, and whole, whenever the program ends:
//
// 1. What the title changes is held in memory (title_save.h). The disk has nothing of it.
// 2. It counts once the title commits it, changes nothing for two seconds of play, or ends by itself. If the
//    title has never committed and never rests, it counts after half a minute. Then the whole save goes into
//    a journal beside its folder (save_journal.h), without waiting for the disk. What a saved state had begun
//    counts only once the title goes on with it.
// 3. A thread takes the newest journal into the folder, file by file (save_folder.h). After a failure that
//    begins again. When the folder has everything, an empty journal says so, and the folder alone counts. The
//    journals go when the program ends.
//
// The next start finishes an interrupted save. If somebody else has changed the folder meanwhile, what was
// there is first kept beside it, whole, and the player is told. Files that the title has neither read nor
// changed make no difference. Only an answer of the disk says that there is no save: if a start has none for
// a second, the save waits for the next one, and this run saves nothing.
//
// What can never go into the folder, such as a file that nobody may write, the title hears of when it first
// changes it. While another copy of the program has the save, everything goes into the folder at once.
//
// A console has one keeper, which its own thread calls.
#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>
#include <optional>
#include <set>
#include <thread>

#include "core/saves/begun_save.h"
#include "core/saves/save_journal.h"
#include "core/saves/save_lock.h"

namespace core {

class SaveKeeper {
    using Path = std::filesystem::path;

public:
    explicit SaveKeeper(Path folder);
    ~SaveKeeper();

    /// The save, while the folder may have another one. Null once the folder has it, which can be at any
    /// moment: then the folder counts.
    const TitleSave* save() const;
    /// The save as the disk has last told of it. Null while it is not ours.
    const TitleSave* last_seen() const { return is_ours ? &newest.save : nullptr; }
    void look_again() const { std::ignore = follow_folder(newest); }
    /// What an entry of the host is called in the save. Nothing for one that is not in it.
    std::optional<std::string> name_of(const Path& entry) const;
    /// Tells the title's own files from what something else has put into the folder.
    void note_read(const Path& entry) const;

    using ChangeInSave = std::function<base::Result<void>(TitleSave& save, const std::string& name)>;
    /// Makes, changes or removes `entry` in one of these two ways. What changes on the host counts at once,
    /// and only has to reach the disk.
    base::Result<void> change(const Path& entry, const ChangeInSave& in_save,
                              const std::function<base::Result<void>()>& on_host);

    /// False when there was no room on the disk: then the old save is there again.
    bool commit();
    /// The title has ended by itself, so what it has begun counts.
    void end() {
        if (is_saving()) settle();
    }

    TitleSave begun_save() const { return begun ? changed_part_of(*begun) : TitleSave(); }
    /// The title goes on from a state in which it had begun this save. The one that it has begun now is lost.
    void go_on_with(const TitleSave& former);

    void end_of_frame();
    /// What the player should know since the last call.
    std::optional<std::string> take_trouble();
    /// Whether somebody else had the save when the title first changed it, and still has it.
    bool is_shared() const { return !is_ours && !lock && is_save_in_use(folder); }
    /// Whether the title has begun a save that does not count yet.
    bool is_saving() const { return quiet && begun && !begun->changed.empty(); }

private:
    /// Gets the lock, and with it what the last run has left. Fails while that must wait, and the title
    /// cannot save. While somebody else has the save, it is not ours either.
    base::Result<void> claim_save();
    base::Result<void> follow_folder(SaveJournal& last) const;
    void begin();
    bool settle();
    base::Result<void> write_down(TitleSave next);
    void serve_disk(const std::stop_token& stop);
    base::Result<void> finish_newest(std::unique_lock<std::mutex>& guard, bool& has_journal);
    void write_elsewhere_to_disk();

    const Path folder;
    /// Whether this console has the save. It also has it without a lock where nobody can take one, as on a
    /// disk that has become read-only.
    bool is_ours = false;
    std::optional<base::FileLock> lock;
    /// Why the last save could not be had at the start. The title has seen the folder without it, so nothing
    /// that this run saves may lie over it.
    std::optional<base::Error> missed;

    // For the console's thread alone.
    /// The save as the title has it, unless it is the newest.
    std::optional<TitleSave> begun;
    /// Frames since the title last changed its save. Nothing until it goes on with what a state had begun.
    std::optional<u32> quiet;
    /// Frames since the title began its save, or went on with it after a state.
    u32 age = 0;
    bool ever_committed = false;
    /// What the title has read or saved in this run, and the save's folder itself.
    mutable std::set<std::string, NameOrder> own_names{""};
    /// The files that it has changed outside its save, and their folders.
    std::set<Path> unwritten_elsewhere;
    u32 frames = 0;

    // For both threads.
    mutable std::mutex mutex;
    std::condition_variable_any wake;
    /// What the title has saved last. Empty when the folder has everything: then its save is what the folder
    /// had when it was last read. Only the console's thread changes the save itself.
    mutable SaveJournal newest;
    /// The folder's stamp when it had the newest save.
    mutable u64 stamp = 0;
    /// The places of two journals that are not written over: the newest that the disk surely has, and the one
    /// with which the thread is busy.
    u32 safe_place = 0, busy_place = 0;
    std::optional<std::string> trouble;

    /// The last member, so that the thread ends before the others go.
    std::jthread writer;
};

} // namespace core
