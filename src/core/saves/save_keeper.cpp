#include "core/saves/save_keeper.h"

#include <algorithm>
#include <ranges>
#include <utility>

#include "base/environment.h"
#include "base/files.h"
#include "base/text.h"
#include "base/thread.h"
#include "base/work_pool.h"
#include "core/saves/log.h"

namespace core {

namespace {

using namespace std::chrono_literals;

/// Two seconds, and half a minute.
constexpr u32 frames_until_settled = 120, longest_save = 1800;
/// Saves that follow each other closely are written as one.
constexpr auto gathering_time = 200ms;
/// A scanner may have a file open for a moment, and a disk may be full for hours.
constexpr auto pause_after_failure = 1s;
constexpr u32 failures_until_told = 3;

std::future<FolderSums> read_sums_elsewhere(const std::filesystem::path& folder) {
    const auto task = std::make_shared<std::packaged_task<FolderSums()>>([=] { return read_sums(folder); });
    base::WorkPool::shared().submit([=] { (*task)(); });
    return task->get_future();
}

} // namespace

SaveKeeper::SaveKeeper(Path save) : folder(std::move(save.make_preferred())), layers(folder) {
    if (base::is_folder(folder) || has_journals(folder)) claim_save();
}

SaveKeeper::~SaveKeeper() {
    if (first_sums.valid()) first_sums.wait();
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
    if (name) claim_save();
    // A stick that was pulled, say: whatever is made now would lie in its mount point, and be lost.
    const bool has_gone =
        !base::is_folder(folder.parent_path()) || (base::is_link(folder) && !base::is_folder(folder));
    if (is_ours && has_gone) return base::fail("the folder of the saves has gone");
    if (is_ours && name) {
        quiet = 0;
        return in_save(layers, *name);
    }
    TRY(on_host());
    const std::lock_guard guard(mutex);
    unwritten_elsewhere.insert(entry);
    want_disk();
    return {};
}

bool SaveKeeper::claim_save() {
    if (is_ours) return true;
    std::ignore = base::create_folders(folder.parent_path());
    auto taken = lock_save(folder);
    is_ours = !taken || taken->has_value();
    if (!is_ours) return false;
    if (taken) lock = std::move(*taken);

    const std::vector<SaveJournal> left = read_journals(folder);
    if (left.empty()) {
        first_sums = read_sums_elsewhere(folder);
        return true;
    }
    saves_log.info("the last save is still on its way into {}", base::path_to_text(folder));
    sums = read_sums(folder);
    for (const SaveJournal& journal : left) {
        sums_before = sums;
        add_layer(sums, *journal.layer);
    }
    last_number = left.back().number;
    const std::lock_guard guard(mutex);
    journals.assign(left.begin(), left.end());
    show_committed();
    want_disk();
    return true;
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

/// In place of the last journal, as long as the folder has nothing of that.
base::Result<void> SaveKeeper::write_down(const SaveLayer& begun) {
    if (first_sums.valid()) sums = first_sums.get();
    std::unique_lock guard(mutex);
    std::optional<SaveJournal> last;
    if (!journals.empty() && !journals.back().has_begun) {
        last = std::move(journals.back());
        journals.pop_back();
    }
    const auto is_in_use = [&](u64 number) {
        const auto shares = [&](const SaveJournal& other) { return share_file(number, other.number); };
        return (last && shares(*last)) || std::ranges::any_of(journals, shares);
    };
    do ++last_number;
    while (is_in_use(last_number));
    const u64 oldest = journals.empty() ? 0 : journals.back().number;
    guard.unlock();

    if (!last) sums_before = sums;
    auto layer = std::make_shared<SaveLayer>(last ? *last->layer : SaveLayer());
    layer->add(begun);
    SaveJournal journal{.number = last_number,
                        .follows = oldest,
                        .layer = std::move(layer),
                        .folder_digest = digest_of(sums_before)};
    const auto written = write_journal(folder, journal);
    if (written && last) drop_journal(folder, last->number);
    if (written) add_layer(sums, begun);

    guard.lock();
    if (written)
        journals.push_back(std::move(journal));
    else if (last)
        journals.push_back(std::move(*last));
    show_committed();
    want_disk();
    return written;
}

/// What the folder has by now need not be read from memory. For a locked mutex.
void SaveKeeper::show_committed() {
    layers.committed.clear();
    for (const SaveJournal& journal : journals | std::views::reverse)
        layers.committed.push_back(journal.layer);
}

void SaveKeeper::go_on_with(SaveLayer begun) {
    quiet = age = 0;
    // While somebody else has the save, nothing of it can be held back.
    if (begun.changes.empty() || claim_save()) layers.go_on_with(std::move(begun));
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
    if (!layers.committed.empty()) {
        const std::lock_guard guard(mutex);
        show_committed();
    }
    if (!is_saving() && layers.begun.missing.empty()) return;
    const bool is_quiet = ++quiet >= frames_until_settled;
    if (is_quiet || (++age >= longest_save && !ever_committed)) settle();
}

void SaveKeeper::settle_if_quiet(u32 frames) {
    if (is_saving() && !ever_committed && quiet >= frames) settle();
}

std::optional<std::string> SaveKeeper::take_trouble() {
    const std::lock_guard guard(mutex);
    return std::exchange(trouble, {});
}

void SaveKeeper::want_disk() {
    has_work = true;
    wake.notify_one();
    if (writer.joinable()) return;
    auto started = base::start_thread("saves", [this](const std::stop_token& stop) { serve_disk(stop); });
    if (started) writer = std::move(*started);
}

void SaveKeeper::serve_disk(const std::stop_token& stop) {
    std::unique_lock guard(mutex);
    for (u32 failures = 0; wake.wait(guard, stop, [&] { return has_work; });) {
        wake.wait_for(guard, stop, failures == 0 ? gathering_time : pause_after_failure,
                      [] { return false; });
        const std::set<Path> elsewhere = std::exchange(unwritten_elsewhere, {});
        std::optional<SaveJournal> journal;
        if (!journals.empty()) {
            journals.front().has_begun = true;
            journal = journals.front();
        }
        guard.unlock();
        for (const Path& entry : elsewhere) {
            std::ignore = base::write_to_disk(entry);
            std::ignore = base::write_to_disk(entry.parent_path());
        }
        const auto finished = journal ? finish_journal(folder, *journal, untouched) : base::Result<void>();

        guard.lock();
        if (journal && finished) journals.pop_front();
        has_work = !journals.empty() || !unwritten_elsewhere.empty();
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
    if (is_ours) remove_journal_files(folder);
}

} // namespace core
