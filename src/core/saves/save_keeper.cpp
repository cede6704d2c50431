#include "core/saves/save_keeper.h"

#include <algorithm>
#include <utility>

#include "base/disk_thread.h"
#include "base/environment.h"
#include "base/log/log.h"
#include "base/system_error.h"
#include "base/text.h"
#include "base/thread.h"
#include "core/saves/interrupted_save.h"

namespace core {

namespace {

using namespace std::chrono_literals;

constexpr base::Log saves_log{"morvek_core::saves"};

/// Two seconds, and half a minute: save_keeper.h tells when a save counts.
constexpr u32 frames_until_settled = 120, longest_save = 1800;
/// Saves that follow each other closely are written as one.
constexpr auto gathering_time = 200ms;
constexpr u32 frames_gathered = 12;
/// After a failure, a second longer each time. A scanner may have a file open for a moment, and a disk may be
/// full for hours.
constexpr std::chrono::milliseconds longest_pause = 60s;
constexpr u32 failures_until_told = 3;
/// How long a start tries to get the last save before the title has to do without it.
constexpr auto patience = 1s;

} // namespace

SaveKeeper::SaveKeeper(Path save) : folder(std::move(save.make_preferred())) {
    if (!base::may_exist(folder) && !has_journals(folder)) return;
    const auto enough = std::chrono::steady_clock::now() + patience;
    auto claimed = claim_save();
    for (; !claimed && std::chrono::steady_clock::now() < enough; claimed = claim_save())
        std::this_thread::sleep_for(10ms);
    if (claimed) return;
    missed = claimed.error();
    trouble =
        fmt::format("The save can't be read, {}. The game can't save until it is started again.", *missed);
}

SaveKeeper::~SaveKeeper() {
    write_elsewhere_to_disk();
}

const TitleSave* SaveKeeper::save() const {
    const std::lock_guard guard(mutex);
    return begun ? &*begun : newest.is_empty() ? nullptr : &newest.save;
}

std::optional<std::string> SaveKeeper::name_of(const Path& entry) const {
    // Windows takes both kinds of slash.
    const Path path = Path(entry).make_preferred();
    const auto &start = folder.native(), &whole = path.native();
    if (!whole.starts_with(start)) return std::nullopt;
    std::string name = base::path_to_text(whole.substr(start.size()));
    if (base::on_windows) std::ranges::replace(name, '\\', '/');
    if (!name.empty() && !name.starts_with('/') && name != format_name) return std::nullopt;
    return is_ours ? (begun ? *begun : newest.save).name_on_disk(name) : name;
}

void SaveKeeper::note_read(const Path& entry) const {
    if (const auto name = is_ours ? name_of(entry) : std::nullopt) own_names.insert(*name);
}

base::Result<void> SaveKeeper::change(const Path& entry, const ChangeInSave& in_save,
                                      const std::function<base::Result<void>()>& on_host) {
    const auto name = name_of(entry);
    if (name) TRY(claim_save());
    // A stick that was pulled, say: whatever is made now would lie in its mount point, and be lost. The card
    // can be on another one.
    const Path home = folder.parent_path();
    const bool has_gone = name ? !base::is_folder(home) || (base::is_link(folder) && !base::is_folder(folder))
                               : base::kind_of_entry(home) == base::EntryKind::none;
    if (is_ours && has_gone) return base::fail("the folder of the saves has gone");
    if (is_ours && name) {
        begin();
        if (!quiet) age = 0;
        quiet = 0;
        return in_save(*begun, *name_of(entry));
    }
    TRY(on_host());
    unwritten_elsewhere.insert({entry, entry.parent_path()});
    return {};
}

base::Result<void> SaveKeeper::claim_save() {
    if (is_ours) return {};
    if (missed) return *missed;
    if (!lock) {
        std::ignore = base::create_folders(folder.parent_path());
        auto taken = lock_save(folder);
        if (taken && !*taken) return {};
        if (taken) lock = std::move(*taken);
    }
    // The thread does not run yet.
    auto left = settle_interrupted_save(folder, trouble);
    TRY(left);
    if (left->is_empty()) std::ignore = remove_journals(folder, left->place);
    // The title's first change would have to wait for this.
    TRY(follow_folder(*left));
    is_ours = true;
    newest = std::move(*left);
    safe_place = busy_place = newest.place;
    if (!newest.is_empty())
        saves_log.info("the last save is still on its way into {}", base::path_to_text(folder));
    auto started = base::start_thread("saves", [this](const std::stop_token& stop) { serve_disk(stop); });
    // Without a thread, the saves wait for the next start.
    if (started) writer = std::move(*started);
    return {};
}

/// Reads the folder if somebody else has changed it. What is on its way there is as the journal has it.
base::Result<void> SaveKeeper::follow_folder(SaveJournal& last) const {
    const u64 now = stamp_of_save(folder);
    const std::lock_guard guard(mutex);
    if (stamp == now) return {};
    auto found = read_save(folder);
    TRY(found);
    for (const auto& [name, known] : last.looks) {
        own_names.insert(name);
        found->entries.erase(name);
        if (const SavedEntry* const entry = last.save.entry_at(name)) found->entries.emplace(name, *entry);
    }
    last.save = std::move(*found);
    stamp = now;
    return {};
}

void SaveKeeper::begin() {
    if (begun) return;
    // While the disk does not answer, the save is as it was last seen.
    if (!save()) std::ignore = follow_folder(newest);
    begun = newest.save;
    age = 0;
}

bool SaveKeeper::commit() {
    ever_committed = true;
    return settle();
}

bool SaveKeeper::settle() {
    std::optional<TitleSave> next = std::exchange(begun, std::nullopt);
    if (!next) return true;
    if (!next->missing.empty()) {
        saves_log.warn("a save found no room on the disk, so the one before it is there again");
        return false;
    }
    if (next->changed.empty()) return true;
    const auto written = write_down(std::move(*next));
    if (written) return true;
    saves_log.error("a save could not be written, so the one before it is there again, {}", written.error());
    const std::lock_guard guard(mutex);
    trouble = fmt::format("The game's save could not be written, {}. The one before it is there again.",
                          written.error());
    return false;
}

base::Result<void> SaveKeeper::write_down(TitleSave next) {
    const ByName<ByteRanges> changed = next.changed;
    next.begin_anew();
    const std::lock_guard guard(mutex);
    SaveJournal journal{newest.number + 1, newest.looks, std::move(next)};
    const TitleSave &before = newest.save, &now = journal.save;
    for (const auto& [name, written] : changed) own_names.insert(name);
    for (const TitleSave* const save : {&before, &now})
        for (const auto& [name, entry] : save->entries)
            if (own_names.contains(name) || before.look_at(name) != now.look_at(name)) journal.looks[name];
    for (auto& [name, known] : journal.looks) {
        known.insert(before.look_at(name));
        // What something else had put into a folder goes with that, and may come back at any time.
        if (!own_names.contains(name)) known.insert(any_file);
        // Somebody may have removed what the title writes again, and a folder goes before a file comes.
        if (changed.contains(name) &&
            (before.look_at(name) == now.look_at(name) || before.kind_of(name) != now.kind_of(name)))
            known.insert(nothing_there);
    }
    base::Result<void> written;
    // Another program may be reading one of the files.
    for (; journal.place < journal_places; ++journal.place)
        if (!std::set{newest.place, safe_place, busy_place}.contains(journal.place))
            if (written = write_journal(folder, journal); written || !base::is_in_use(written.error())) break;
    TRY(written);
    newest = std::move(journal);
    wake.notify_one();
    return {};
}

void SaveKeeper::go_on_with(const TitleSave& former) {
    quiet.reset();
    begun.reset();
    // While somebody else has the save, nothing of it can be held back.
    if ((former.changed.empty() && former.missing.empty()) || !claim_save() || !is_ours) return;
    begin();
    redo_changes(*begun, former);
}

void SaveKeeper::end_of_frame() {
    if (++frames % frames_gathered == 0) write_elsewhere_to_disk();
    if (begun && begun->changed.empty() && begun->missing.empty()) begun.reset();
    if (!begun) return;
    const bool is_old = ++age >= longest_save;
    if (!quiet && is_old) begun.reset();
    if (quiet && (++*quiet >= frames_until_settled || (is_old && !ever_committed))) settle();
}

std::optional<std::string> SaveKeeper::take_trouble() {
    const std::lock_guard guard(mutex);
    return std::exchange(trouble, {});
}

void SaveKeeper::write_elsewhere_to_disk() {
    if (unwritten_elsewhere.empty()) return;
    base::run_on_disk_thread([entries = std::exchange(unwritten_elsewhere, {})] {
        for (const Path& entry : entries) std::ignore = base::write_to_disk(entry);
    });
}

void SaveKeeper::serve_disk(const std::stop_token& stop) {
    std::unique_lock guard(mutex);
    bool has_journal = true;
    for (u32 failures = 0; wake.wait(guard, stop, [&] { return !newest.is_empty(); });) {
        const auto pause = std::min(gathering_time + failures * 1s, longest_pause);
        wake.wait_for(guard, stop, pause, [] { return false; });
        const auto finished = finish_newest(guard, has_journal);
        failures = finished ? 0 : failures + 1;
        if (finished) continue;
        saves_log.warn("a save waits beside its folder, {}", finished.error());
        if (failures == failures_until_told)
            trouble = fmt::format(
                "The game's last save can't be put into its folder, {}. It is kept beside it, and "
                "Morvek goes on trying.",
                finished.error());
        // The next run goes on.
        if (stop.stop_requested()) return;
    }
    std::ignore = remove_journals(folder, newest.place);
}

/// Returns when the disk has the save in its folder, and can be called again after a failure.
base::Result<void> SaveKeeper::finish_newest(std::unique_lock<std::mutex>& guard, bool& has_journal) {
    const SaveJournal journal = newest;
    busy_place = journal.place;
    guard.unlock();
    // Somebody may have removed it, and systems tell only once that a disk has lost what was written.
    auto done = has_journal ? base::Result<void>() : write_journal(folder, journal, true);
    if (done) done = write_journal_to_disk(folder, journal);
    has_journal = done.ok();
    if (done) done = put_into_folder(journal.save, journal.looks, folder);
    if (done) done = finish_journal(folder, journal);
    const u64 now = stamp_of_save(folder);
    guard.lock();
    if (has_journal) safe_place = journal.place;
    if (!done) return done;
    stamp = now;
    if (newest.number == journal.number) newest.looks.clear();
    for (auto& [name, known] : newest.looks) known = {journal.save.look_at(name)};
    return {};
}

} // namespace core
