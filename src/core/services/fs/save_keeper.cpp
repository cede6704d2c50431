/*
 * Keeps a save whole while a title writes it. Before an entry changes, keep() puts its old state
 * into the open undo step; settle() closes the step with sums, and abandon() or data that did not
 * fit on the disk takes it back. A thread then writes closed steps to the disk and drops the old
 * states that are no longer needed. `mutex` guards what both threads use: steps numbered up to
 * `writing` are the thread's, and the title's thread changes only the last one behind them.
 * Nothing is kept or undone without the lock on the save.
 */
#include "core/services/fs/save_keeper.h"

#include <algorithm>
#include <limits>
#include <ranges>
#include <utility>

#include "base/files.h"
#include "base/system_error.h"
#include "base/thread.h"
#include "core/services/fs/host_paths.h"
#include "core/services/fs/log.h"

namespace core {

namespace {

using namespace std::chrono_literals;

/// Two seconds, and half a minute.
constexpr u32 frames_until_settled = 120, longest_save = 1800;
/// When a slow disk has so many saves to write, the next one waits for it. In vain, it joins the last of
/// them, which then no longer counts until this one does.
constexpr size_t max_steps = 16;
constexpr auto patience = 1s;
/// Saves that follow each other closely are written as one.
constexpr auto gathering_time = 200ms;

} // namespace

SaveKeeper::SaveKeeper(Path save_folder)
    : save(std::move(save_folder)), copies(undo_folder(save) / "copies") {
    if (base::is_folder(save)) take_lock();
}

base::Result<void> SaveKeeper::change(const Path& entry, InPlace in_place,
                                      const std::function<base::Result<void>()>& operation,
                                      std::optional<FilePart> part) {
    // A stick that was pulled, say: whatever is made now would lie in its mount point, and be lost.
    if (lock && !base::is_folder(save.parent_path())) return base::fail("the folder of the saves has gone");
    if (is_in_save(entry)) {
        quiet = 0;
        const auto kept = keep(entry, in_place);
        // A full disk refuses the change and leaves the old save protected. After other errors the
        // change goes ahead without protection.
        if (!kept && base::is_disk_full(kept.error())) {
            note_missing(entry, part);
            return kept;
        }
        if (!kept) give_up(kept.error());
    }
    const auto changed = is_in_save(entry) ? copies.change(entry, part, operation) : operation();

    // Taken only after the operation, since rename() runs one change() inside another.
    const std::lock_guard guard(mutex);
    if (!changed) {
        if (is_open && base::is_disk_full(changed.error())) note_missing(entry, part);
    } else if (is_open && is_in_save(entry)) {
        note_change(steps.back(), entry);
        note_written(entry, part);
    } else {
        // No step holds the old state of these, so they only have to reach the disk.
        unwritten_elsewhere.insert(entry);
        want_disk();
    }
    return changed;
}

base::Result<void> SaveKeeper::rename(const Path& from, const Path& to) {
    // Both names count as changed, and none of the contents.
    constexpr FilePart behind_all{.offset = std::numeric_limits<u64>::max()};
    const auto rename = [&] { return copies.rename(from, to); };
    const auto arrive = [&] { return change(to, InPlace::copy, rename, behind_all); };
    // The calls nest, so the old state of both names is kept before anything moves.
    TRY(change(from, InPlace::copy, arrive, behind_all));

    // What was missing in the replaced file has gone with it, and what is missing in the moved one
    // follows it to its new name.
    missing.erase(to);
    auto gap = missing.extract(from);
    if (!gap) return {};
    gap.key() = to;
    missing.insert(std::move(gap));
    return {};
}

bool SaveKeeper::is_in_save(const Path& entry) const {
    // The format file lies beside the folder, so the comparison of leading names misses it.
    return std::ranges::mismatch(save, entry).in1 == save.end() || entry == format_file_path(save);
}

bool SaveKeeper::take_lock() {
    if (lock) return true;
    std::ignore = base::create_folders(save.parent_path());
    auto taken = take_save_lock(save);
    if (!taken) return false;
    // Only with the lock held, or this would undo a save that another holder is just writing.
    undo_interrupted_save(save);
    const std::lock_guard guard(mutex);
    lock = std::move(taken);
    if (!large_files().empty()) want_disk();
    return true;
}

base::Result<void> SaveKeeper::keep(const Path& entry, InPlace in_place) {
    // Success without a step: the title may write, but nothing can be taken back.
    if (!is_open && (unprotected || !take_lock())) return {};
    std::unique_lock guard(mutex);
    if (!is_open) {
        // The mutex is free during the wait, so that the thread can drop steps. open_step() copes
        // with either outcome.
        progress.wait_for(guard, patience, [&] { return steps.size() < max_steps; });
        TRY(open_step());
    }
    return keep_entry(steps.back(), entry, in_place, copies);
}

base::Result<void> SaveKeeper::open_step() {
    // With 16 steps, the last being 16, and `writing` at 10, step 16 is opened again, and losing
    // its sums makes it unfinished. With `writing` at 16 the thread has it already, and step 17
    // begins.
    if (steps.size() >= max_steps && steps.back().number > writing) {
        TRY(base::remove_tree(sums_file(steps.back())));
    } else {
        auto step = begin_undo_step(save, last_number + 1);
        TRY(step);
        steps.push_back(std::move(*step));
        ++last_number;
    }
    is_open = true;
    age = 0;
    return {};
}

/// One part of the old save cannot be kept, and the others are worth nothing without it.
void SaveKeeper::give_up(const base::Error& reason) {
    host_archive_log.warn("fs: the old save cannot be kept while a new one is written, {}", reason);
    unprotected = true;
    if (!is_open) return;
    const std::lock_guard guard(mutex);
    // The new contents stay and must still reach the disk, so their names are noted before the
    // step goes.
    note_unwritten(steps.back());
    forget_step(steps.back());
    steps.pop_back();
    is_open = false;
}

void SaveKeeper::note_missing(const Path& entry, std::optional<FilePart> part) {
    const u64 start = part ? part->offset : 0;
    // An earlier start stays: failures at 5000 and then at 3000 leave 3000, and so does the other
    // order.
    u64& first = missing.try_emplace(entry, start).first->second;
    first = std::min(first, start);
}

/// A title that goes on behind what is missing has not heard of it.
void SaveKeeper::note_written(const Path& entry, std::optional<FilePart> part) {
    std::erase_if(missing, [&](const auto& gap) {
        const auto& [file, start] = gap;
        // A gap from 4096 on closes with a write at 0 or 4096, but not with one at 8192.
        if (part) return file == entry && part->offset <= start;
        return std::ranges::mismatch(entry, file).in1 == entry.end();
    });
}

void SaveKeeper::note_unwritten(const UndoStep& step) {
    // A later step overwrites the number of an earlier one, so a name stays on the list until its
    // last change is written.
    for (const auto* names : {&step.old_names, &step.new_names})
        for (const Path& name : *names) unwritten[name] = step.number;
}

bool SaveKeeper::commit() {
    // From now on the title is taken to say itself when a save is complete: age no longer settles
    // a step, and abandon() takes an open one back.
    ever_committed = true;
    return settle();
}

bool SaveKeeper::settle() {
    unprotected = false;
    const bool is_whole = missing.empty();
    if (is_open && !is_whole) take_open_step_back();
    missing.clear();
    if (!is_open) return is_whole;

    const std::lock_guard guard(mutex);
    note_unwritten(steps.back());
    // The sums cover the names of earlier steps too, as those may not be on the disk yet either.
    const auto names = unwritten | std::views::keys;
    if (const auto written = write_sums(steps.back(), {names.begin(), names.end()}, copies); !written)
        host_archive_log.warn("fs: a save counts only once it is on the disk, {}", written.error());
    is_open = false;
    want_disk();
    return true;
}

void SaveKeeper::abandon() {
    if (is_open && ever_committed) take_open_step_back();
    // Closes the step of a title that never committed. After a step was taken back, it only resets
    // the flags.
    settle();
}

void SaveKeeper::take_open_step_back() {
    const std::lock_guard guard(mutex);
    if (const auto taken = take_back(steps.back()); taken)
        host_archive_log.warn("fs: a save was not finished, so the one before it is there again");
    else
        host_archive_log.error("fs: could not put back the old save, {}", taken.error());
    steps.pop_back();
    is_open = false;
    copies.forget_all();
}

u64 SaveKeeper::large_size() {
    const std::lock_guard guard(mutex);
    u64 size = 0;
    if (!is_open) return size;
    for (const Path& name : steps.back().old_names)
        if (const Path old = steps.back().folder / "old" / name; is_large(old))
            size += base::size_of_file(old).value_or(0);
    return size;
}

void SaveKeeper::end_of_frame() {
    if (!is_open && !unprotected && missing.empty()) return;
    const bool is_quiet = ++quiet >= frames_until_settled;
    // Changes set `quiet` back to zero, so a title that writes in every frame never gets quiet. If
    // it has never committed, the step is closed at frame 1800.
    if (is_quiet || (++age >= longest_save && !ever_committed)) settle();
}

void SaveKeeper::settle_if_quiet(u32 frames) {
    if (is_open && !ever_committed && quiet >= frames) settle();
}

// The caller holds the mutex. The thread starts with the first work, and if that fails the next
// call tries again.
void SaveKeeper::want_disk() {
    has_work = true;
    wake.notify_one();
    if (writer.joinable()) return;
    auto started = base::start_thread("saves", [this](const std::stop_token& stop) { serve_disk(stop); });
    if (started) writer = std::move(*started);
}

void SaveKeeper::serve_disk(const std::stop_token& stop) {
    while (true) {
        std::unique_lock guard(mutex);
        // A stop ends the loop only when there is no work: the wait gives the value of the
        // condition, so saves that are pending are still written.
        if (!wake.wait(guard, stop, [&] { return has_work; })) return;
        // The condition is never met, so this lasts the full time unless a stop comes. Saves that
        // arrive meanwhile are covered by the flag that is cleared next.
        wake.wait_for(guard, stop, gathering_time, [] { return false; });
        has_work = false;
        // Whoever has no lock would write into the copies of the one who has it.
        const bool rests = !is_open && lock;
        // The open step is not finished and has to wait: with step 7 open, this is 6.
        writing = is_open ? last_number - 1 : last_number;
        const std::set<Path> elsewhere = std::exchange(unwritten_elsewhere, {}), names = names_to_write();
        guard.unlock();

        for (const Path& file : elsewhere) {
            std::ignore = base::write_to_disk(file);
            // The folder holds the name, and without it a new file could be lost although its
            // contents were written.
            std::ignore = base::write_to_disk(file.parent_path());
        }
        // After a failure the steps and names stay, and the next round tries them again.
        if (const auto written = write_save(names); written)
            forget_written_steps();
        else
            host_archive_log.error("fs: a save may not have reached the disk, {}", written.error());
        if (rests) copies.prepare(large_files(), stop);
    }
}

/// As it was after the step `writing`, whatever the title has changed since.
base::Result<void> SaveKeeper::write_save(const std::set<Path>& names) {
    std::set<Path> folders;
    for (const Path& name : names) {
        // A name without a file was deleted, which the writing of its folder covers.
        if (const auto file = open_as_written(name)) TRY(base::write_to_disk(file->get()));
        folders.insert((save.parent_path() / name).parent_path());
    }
    for (const Path& folder : folders)
        if (base::is_folder(folder)) TRY(base::write_to_disk(folder));
    // Last, so that the sums follow the contents they vouch for.
    const Path sums = undo_folder(save) / fmt::to_string(writing) / "sums";
    return base::is_file(sums) ? base::write_to_disk(sums) : base::Result<void>();
}

/// Also what has changed again since: its older contents then lie in a later step.
std::set<std::filesystem::path> SaveKeeper::names_to_write() const {
    std::set<Path> names;
    for (const auto& [name, last_change] : unwritten) {
        names.insert(name);
        names.merge(files_of(save.parent_path(), name));
        for (const UndoStep& step : steps)
            if (step.number > writing) names.merge(files_of(step.folder / "old", name));
    }
    return names;
}

std::optional<base::File> SaveKeeper::open_as_written(const Path& name) {
    const std::lock_guard guard(mutex);
    Path place = save.parent_path() / name;
    // From the newest to the oldest, so the oldest step behind `writing` has the last word. With
    // `writing` at 5 and old contents in steps 6 and 7, those in 6 are what step 5 left.
    for (const UndoStep& step : steps | std::views::reverse)
        if (const Path old = step.folder / "old" / name; step.number > writing && base::is_file(old))
            place = old;
    if (!base::is_file(place)) return std::nullopt;
    auto file = base::open_movable_file(place);
    return file ? std::optional(std::move(*file)) : std::nullopt;
}

/// The oldest first: what is left of them at any moment lets the save stay as it is.
void SaveKeeper::forget_written_steps() {
    std::unique_lock guard(mutex);
    const auto first_unwritten =
        std::ranges::find_if(steps, [&](const UndoStep& step) { return step.number > writing; });
    // A copy, as the title may add steps while the mutex is free. It touches only the end of the
    // list, so the same steps are still in front when they are erased below.
    const std::vector<UndoStep> over(steps.begin(), first_unwritten);
    guard.unlock();
    for (const UndoStep& step : over) {
        release_step(step);
        // Before forget_step(), which would leave no former versions to use again.
        for (const Path& name : step.old_names)
            copies.reuse(save.parent_path() / name, step.folder / "old" / name);
        forget_step(step);
    }

    guard.lock();
    steps.erase(steps.begin(), steps.begin() + static_cast<ptrdiff_t>(over.size()));
    // A name that changed again in a later step has a higher number and stays.
    std::erase_if(unwritten, [&](const auto& entry) { return entry.second <= writing; });
    std::error_code not_empty;
    if (steps.empty() && lock) std::filesystem::remove(undo_folder(save), not_empty);
    // Wakes a title that waits in keep() for room in the list.
    progress.notify_one();
}

std::set<std::filesystem::path> SaveKeeper::large_files() const {
    std::set<Path> files;
    for (const Path& name : files_of(save.parent_path(), save.filename()))
        if (const Path file = save.parent_path() / name; is_large(file)) files.insert(file);
    return files;
}

} // namespace core
