#include "core/saves/save_keeper.h"

#include <algorithm>
#include <ranges>
#include <utility>

#include "base/clock.h"
#include "base/disk_thread.h"
#include "base/environment.h"
#include "base/files.h"
#include "base/text.h"
#include "base/thread.h"
#include "base/work_pool.h"
#include "core/saves/disk_room.h"
#include "core/saves/interrupted_save.h"
#include "core/saves/log.h"
#include "core/saves/write_layer.h"

namespace core {

namespace {

using namespace std::chrono_literals;

/// In frames: two seconds, and half a minute.
constexpr u32 frames_until_settled = 120, longest_save = 1800;
/// Changes that follow each other closely go to the disk together.
constexpr auto gathering_time = 200ms;
constexpr u32 frames_gathered = 12;
/// The pauses between tries get longer: a virus scanner may have a file open for a moment, and a disk may be
/// full for hours.
constexpr auto first_pause = 1s, longest_pause = 60s;
constexpr u32 failures_until_told = 3;
/// How long a start waits for the last run's save, which the title is about to read.
constexpr auto patience = 1s;

/// Reads the save on another thread. Gives null also if something cannot be read.
std::future<WholeSave> read_elsewhere(const std::filesystem::path& folder) {
    const auto task = std::make_shared<std::packaged_task<WholeSave()>>(
        [=] { return read_whole_save(folder).value_or(nullptr); });
    base::WorkPool::shared().submit([=] { (*task)(); });
    return task->get_future();
}

} // namespace

SaveKeeper::SaveKeeper(Path save) : folder(std::move(save.make_preferred())), layers(folder) {
    if (!base::is_folder(folder) && !has_journals(folder)) return;
    const auto enough = std::chrono::steady_clock::now() + patience;
    auto claimed = claim_save();
    for (; !claimed && std::chrono::steady_clock::now() < enough; claimed = claim_save())
        std::this_thread::sleep_for(10ms);
    if (claimed) return;
    missed = claimed.error();
    saves_log.warn("the last save in {} has to wait, {}", base::path_to_text(folder), *missed);
    trouble =
        fmt::format("The game's last save was interrupted and can't be finished now, {}. The game can't save "
                    "until it is started again.",
                    *missed);
}

SaveKeeper::~SaveKeeper() {
    write_elsewhere_to_disk();
    if (first_whole.valid()) first_whole.wait();
}

std::optional<std::string> SaveKeeper::name_in_save(const Path& entry) const {
    // Windows takes both kinds of slash.
    const Path path = Path(entry).make_preferred();
    const auto &start = folder.native(), &whole = path.native();
    if (!whole.starts_with(start)) return std::nullopt;
    std::string name = base::path_to_text(whole.substr(start.size()));
    if (base::on_windows) std::ranges::replace(name, '\\', '/');
    if (!name.empty() && !name.starts_with('/') && name != format_name) return std::nullopt;
    return name;
}

base::Result<void> SaveKeeper::change(const Path& entry, const ChangeInSave& in_save,
                                      const std::function<base::Result<void>()>& on_host) {
    const auto name = name_in_save(entry);
    if (name) TRY(claim_save());
    // The saves may have been on a stick that was pulled: whatever is made now would lie in its mount point,
    // and be lost. Files outside the save can be on another disk, so for them a link to the missing stick
    // does no harm.
    const Path home = folder.parent_path();
    const bool has_gone = name ? !base::is_folder(home) || (base::is_link(folder) && !base::is_folder(folder))
                               : base::kind_of_entry(home) == base::EntryKind::none;
    if (is_ours && has_gone) return base::fail("the folder of the saves has gone");
    if (is_ours && name) {
        quiet = 0;
        return in_save(layers, *name);
    }
    TRY(on_host());
    unwritten_elsewhere.insert(entry);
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
    auto left = settle_interrupted_save(folder, files);
    TRY(left);
    is_ours = true;
    const std::lock_guard guard(mutex);
    trouble = std::move(left->notice);
    if (left->journals.empty()) {
        files.remove();
        first_whole = read_elsewhere(folder);
        return {};
    }
    saves_log.info("the last save is still on its way into {}", base::path_to_text(folder));
    whole = left->journals.front().before;
    for (const SaveJournal& journal : left->journals) whole = changed_save(whole, *journal.layer);
    last_number = left->journals.back().number;
    journals.assign(left->journals.begin(), left->journals.end());
    show_committed();
    want_disk();
    return {};
}

bool SaveKeeper::commit() {
    ever_committed = true;
    return settle();
}

bool SaveKeeper::settle() {
    const SaveLayer begun = std::exchange(layers.begun, {});
    age = 0;
    if (!begun.missing.empty()) {
        saves_log.warn("a save found no room on the disk, so the one before it is there again");
        return false;
    }
    if (begun.changes.empty()) return true;
    const auto written = write_down(begun);
    if (written) return true;
    saves_log.error("a save could not be written, so the one before it is there again, {}", written.error());
    const std::lock_guard guard(mutex);
    trouble = fmt::format("The game's save could not be written, {}. The one before it is there again.",
                          written.error());
    return false;
}

/// Writes a journal, which also takes over the changes of the last one if the folder has nothing of them yet.
base::Result<void> SaveKeeper::write_down(const SaveLayer& begun) {
    if (first_whole.valid()) whole = first_whole.get();
    std::unique_lock guard(mutex);
    last_number = free_number(last_number, journals);
    std::optional<SaveJournal> last;
    if (!journals.empty() && !journals.back().has_begun) {
        last = std::move(journals.back());
        journals.pop_back();
    }
    const u64 oldest = journals.empty() ? 0 : journals.back().number;
    guard.unlock();

    auto layer = std::make_shared<SaveLayer>(last ? *last->layer : SaveLayer());
    layer->add(begun);
    for (const auto& [name, change] : begun.changes) layers.used.insert(name);
    SaveJournal journal{.number = last_number,
                        .follows = oldest,
                        .saved_at = base::local_time_ms(),
                        .layer = std::move(layer),
                        .before = last ? last->before : whole,
                        .used = layers.used};
    // Each journal can have a copy of the old save, if that leaves room on the disk for the next journals.
    const Path home = folder.parent_path();
    const u64 copies = journal_count * (journal.before ? journal.before->growth() : 0);
    auto written = require_passing_room(home, 2 * copies);
    // The copies also must not take the room that saves need to grow, if there is any left.
    if (written && require_room(home, 0)) written = require_room(home, 2 * copies);
    if (written) written = files.write(journal);
    if (!written) {
        // Without the copy of the old save, there may be room for the changes.
        journal.before = nullptr;
        written = files.write(journal);
    }
    if (written && last) std::ignore = files.drop(last->number);
    if (written) whole = changed_save(whole, begun);

    guard.lock();
    if (written)
        journals.push_back(std::move(journal));
    else if (last)
        journals.push_back(std::move(*last));
    show_committed();
    want_disk();
    return written;
}

/// Lets the title read from memory only what the folder does not have yet. `mutex` must be locked.
void SaveKeeper::show_committed() {
    layers.committed.clear();
    for (const SaveJournal& journal : journals | std::views::reverse)
        layers.committed.push_back(journal.layer);
}

void SaveKeeper::go_on_with(const SaveLayer& begun) {
    quiet.reset();
    age = idle_age = 0;
    // While another copy of the program has the save, changes cannot be held back, so these are left out.
    if (begun.changes.empty() || (claim_save() && is_ours)) layers.go_on_with(begun);
}

void SaveKeeper::end() {
    if (is_saving()) settle();
}

u64 SaveKeeper::large_size() const {
    constexpr u64 least = 1 << 20;
    u64 size = 0;
    for (const auto& [name, change] : layers.begun.changes) {
        const auto* const file = std::get_if<save_change::File>(&change);
        const u64 held = file ? file->pages.size() * file->page_size : 0;
        if (held >= least) size += held;
    }
    return size;
}

void SaveKeeper::end_of_frame() {
    if (++frames % frames_gathered == 0) write_elsewhere_to_disk();
    if (!layers.committed.empty()) {
        const std::lock_guard guard(mutex);
        show_committed();
    }
    if (layers.begun.changes.empty() && layers.begun.missing.empty()) return;
    if (!quiet) {
        if (++idle_age >= longest_save) layers.begun = {};
        return;
    }
    const bool is_quiet = ++*quiet >= frames_until_settled;
    if (is_quiet || (++age >= longest_save && !ever_committed)) settle();
}

std::optional<std::string> SaveKeeper::take_trouble() {
    const std::lock_guard guard(mutex);
    return std::exchange(trouble, {});
}

void SaveKeeper::write_elsewhere_to_disk() {
    if (unwritten_elsewhere.empty()) return;
    base::run_on_disk_thread([entries = std::exchange(unwritten_elsewhere, {})] {
        for (const Path& entry : entries) {
            std::ignore = base::write_to_disk(entry);
            std::ignore = base::write_to_disk(entry.parent_path());
        }
    });
}

void SaveKeeper::want_disk() {
    has_news = true;
    wake.notify_one();
    if (writer.joinable()) return;
    auto started = base::start_thread("saves", [this](const std::stop_token& stop) { serve_disk(stop); });
    if (started) writer = std::move(*started);
}

void SaveKeeper::serve_disk(const std::stop_token& stop) {
    std::unique_lock guard(mutex);
    auto pause = first_pause;
    for (u32 failures = 0; wake.wait(guard, stop, [&] { return !journals.empty(); });) {
        if (failures != 0) wake.wait_for(guard, stop, pause, [&] { return has_news; });
        wake.wait_for(guard, stop, gathering_time, [] { return false; });
        const bool is_new = std::exchange(has_news, false);
        // The console's thread may be replacing the only journal with a newer one.
        if (journals.empty()) continue;
        const SaveJournal journal = journals.front();
        journals.front().has_begun = true;
        guard.unlock();
        const auto finished = put_into_folder(journal, is_new);

        guard.lock();
        if (finished) journals.pop_front();
        pause = finished ? first_pause : std::min(pause * (failures == 0 ? 1 : 2), longest_pause);
        failures = finished ? 0 : failures + 1;
        if (finished) continue;
        saves_log.warn("a save waits beside its folder, {}", finished.error());
        if (failures == failures_until_told)
            trouble = fmt::format(
                "The game's last save can't be put into its folder, {}. It is kept beside it, and "
                "Morvek goes on trying.",
                finished.error());
        // The next run will go on with the journal.
        if (stop.stop_requested()) return;
    }
    if (is_ours) files.remove();
}

/// Returns when the disk has the save in its folder. Can be called again after a failure.
base::Result<void> SaveKeeper::put_into_folder(const SaveJournal& journal, bool has_news) {
    // A journal that the disk already has is not written there again at each try.
    if (has_news || journal.number != begun_number) TRY(files.begin(journal));
    begun_number = journal.number;
    TRY(write_layer(*journal.layer, folder));
    begun_number = 0;
    return files.end(journal.number);
}

} // namespace core
