/*
 * Keeps what a save was before the title changes it, in numbered step folders, and puts it back
 * when that save was not finished. Once a step has begun, keep_entry has to run before each change
 * and note_change after it; write_sums then records what the whole save looks like. At the next
 * start undo_interrupted_save goes through the same folders from the latest step back, and
 * checksums and dates decide which ones it takes back.
 */
#include "core/services/fs/save_undo.h"

#include <algorithm>
#include <optional>

#include "base/bytes.h"
#include "base/city_hash.h"
#include "base/environment.h"
#include "base/files.h"
#include "base/system_error.h"
#include "base/text.h"
#include "core/services/fs/log.h"

namespace core {

namespace {

using Path = std::filesystem::path;
using Time = std::filesystem::file_time_type;
using namespace std::chrono_literals;

Path home_of(const UndoStep& step) {
    return step.save.parent_path();
}

bool is_real_folder(const Path& path) {
    return base::is_folder(path) && !base::is_link(path);
}

std::optional<Time> time_of(const Path& path) {
    std::error_code code;
    const Time time = std::filesystem::last_write_time(path, code);
    return code ? std::nullopt : std::optional(time);
}

void set_until(const UndoStep& step, Time time) {
    std::error_code ignored;
    std::filesystem::last_write_time(step.folder / "until", time, ignored);
}

base::Result<void> make_mark(const Path& file) {
    // A mark for a folder may find marks for names inside that folder here. They give way to it,
    // because taking back the folder removes those names too.
    TRY(base::remove_tree(file));
    TRY(base::create_folders(file.parent_path()));
    return base::write_file(file, "");
}

/// Itself, or with a folder above it.
bool is_new(const UndoStep& step, Path name) {
    // Names are relative, so this ends at an empty path: "save/a/b" is looked up, then "save/a",
    // then "save".
    for (; !name.empty(); name = name.parent_path())
        if (step.new_names.contains(name)) return true;
    return false;
}

/// For a file that cannot be moved, because it is a link, lies on another disk or is open elsewhere: it will
/// change where it lies, so what it was has to be on the disk before.
base::Result<void> keep_by_copy(const Path& file, const Path& copy, const Path& kept, SaveCopies& copies) {
    // The copy is made under another name and moved once it is whole, so old/ does not get half a
    // file.
    TRY(copies.copy(file, copy));
    TRY(base::write_to_disk(copy));
    return base::rename_file(copy, kept);
}

base::Result<void> keep_file(const UndoStep& step, const Path& file, const Path& kept, InPlace in_place,
                             SaveCopies& copies) {
    const Path copy = step.folder / "copy";
    TRY(base::create_folders(kept.parent_path()));
    // The copy comes before the move, so that the name is missing only between two renames.
    if (in_place == InPlace::copy) TRY(copies.copy(file, copy));
    if (base::is_link(file) || !base::rename_file(file, kept)) return keep_by_copy(file, copy, kept, copies);
    if (in_place == InPlace::nothing) return {};
    const auto replaced = base::rename_file(copy, file);
    if (!replaced) std::ignore = base::rename_file(kept, file);
    return replaced;
}

base::Result<void> keep_name(UndoStep& step, const Path& name, InPlace in_place, SaveCopies& copies) {
    // Only the state from before the step matters. What is new in it needs no keeping, and a name
    // in old_names already has its first state in old/, which a second change must not replace.
    if (is_new(step, name)) return {};
    const Path place = home_of(step) / name, kept = step.folder / "old" / name;
    if (is_real_folder(place)) {
        // The folder itself stays and its files are kept one by one. Making it in old/ as well
        // brings back a folder that was empty.
        TRY(base::create_folders(kept));
        const auto entries = base::list_folder(place);
        TRY(entries);
        for (const Path& entry : *entries) TRY(keep_name(step, name / entry.filename(), in_place, copies));
    } else if (!base::path_exists(place)) {
        // Also what the title has deleted in this step: whatever comes there has nothing to do with that.
        TRY(make_mark(step.folder / "new" / name));
        step.new_names.insert(name);
    } else if (!step.old_names.contains(name)) {
        TRY(keep_file(step, place, kept, in_place, copies));
        step.old_names.insert(name);
    }
    return {};
}

void add_files(const Path& folder, const Path& name, std::set<Path>& files) {
    if (base::is_file(folder / name)) files.insert(name);
    if (!is_real_folder(folder / name)) return;
    for (const Path& entry : base::list_folder(folder / name).value_or({}))
        add_files(folder, name / entry.filename(), files);
}

/// Files go over what is there now.
base::Result<void> move_back(const Path& from, const Path& to) {
    const auto entries = base::list_folder(from);
    TRY(entries);
    for (const Path& entry : *entries) {
        const Path target = to / entry.filename();
        const bool is_folder = is_real_folder(entry);
        // A file cannot be renamed over a folder, nor a folder be made where a file lies. A folder
        // that is still there stays, with whatever the step did not keep.
        if (base::path_exists(target) && base::is_folder(target) != is_folder) TRY(base::remove_tree(target));
        if (is_folder) TRY(base::create_folders(target));
        TRY(is_folder ? move_back(entry, target) : base::rename_file(entry, target));
    }
    return {};
}

std::string sum_of_text(std::string_view text) {
    return fmt::format("{:016X}", base::city_hash64(base::bytes_of(text)));
}

std::string portable_text(const Path& name) {
    std::string text = base::path_to_text(name);
    if (base::on_windows) std::ranges::replace(text, '\\', '/');
    return text;
}

constexpr size_t sum_length = 16;
constexpr char end_of_line = '\0';

/// Nothing when the step has no checksums, or the disk has lost them.
std::optional<std::vector<std::pair<std::string, Path>>> read_sums(const UndoStep& step) {
    const std::string text = base::read_text_file(sums_file(step)).value_or("");
    // The last 16 characters are the checksum of all before them. For the single file "save/a" the
    // line has 16 + 6 + 1 = 23 characters and the whole text 39. With fewer than 16 the
    // subtraction below would wrap.
    if (text.size() < sum_length) return std::nullopt;
    const std::string_view lines = std::string_view(text).substr(0, text.size() - sum_length);
    if (!text.ends_with(sum_of_text(lines))) return std::nullopt;

    std::vector<std::pair<std::string, Path>> sums;
    for (const std::string_view line : base::split(lines, end_of_line))
        if (line.size() > sum_length)
            sums.emplace_back(line.substr(0, sum_length), base::text_to_path(line.substr(sum_length)));
    return sums;
}

/// The disk may still lack what another program finds there.
bool was_finished(const UndoStep& step) {
    const auto sums = read_sums(step);
    if (!sums) return false;
    for (const auto& [sum, name] : *sums)
        if (sum_of_file(home_of(step) / name) != sum) return false;
    for (const auto& [sum, name] : *sums) std::ignore = base::write_to_disk(home_of(step) / name);
    return true;
}

/// Whether each file that the title has made or changed is dated from that step. Nobody else's is: copies
/// keep their date or get that of the day.
bool is_as_title_left_it(const UndoStep& step) {
    // On Windows the title's last change was dated in whole seconds, and this may be Linux.
    constexpr auto coarsest = 1s;
    // With "until" at 12:00:05, a file dated 12:00:05.9 still passes and one dated 12:00:06 does
    // not.
    const auto since = time_of(step.folder / "since"), until = time_of(step.folder / "until");
    const std::set<Path> created = files_of(step.folder / "new", "");
    if (!since || !until) return false;
    if (!base::is_folder(step.save) && !created.contains(step.save.filename())) return false;

    // An old name that is not there now is no sign of somebody else, since the title may have
    // deleted it.
    std::set<Path> files;
    for (const Path& name : files_of(step.folder / "old", ""))
        if (base::is_file(home_of(step) / name)) files.insert(name);
    for (const Path& name : created) files.merge(files_of(home_of(step), name));
    return std::ranges::all_of(files, [&](const Path& name) {
        const auto time = time_of(home_of(step) / name);
        return time && *time >= *since && *time < *until + coarsest;
    });
}

/// The latest first.
std::vector<UndoStep> find_steps(const Path& save) {
    std::vector<UndoStep> steps;
    for (const Path& folder : base::list_folder(undo_folder(save)).value_or({}))
        if (const auto number = base::parse_integer<u64>(base::path_to_text(folder.filename())))
            if (base::is_file(folder / "since"))
                steps.push_back({.save = save, .folder = folder, .number = *number});
    std::ranges::sort(steps, std::greater{}, &UndoStep::number);
    return steps;
}

} // namespace

Path undo_folder(const Path& save) {
    return Path(save) += ".undo";
}

base::Result<UndoStep> begin_undo_step(const Path& save, u64 number) {
    UndoStep step{.save = save, .folder = undo_folder(save) / fmt::to_string(number), .number = number};
    TRY(base::remove_tree(step.folder));
    TRY(base::create_folders(step.folder / "old"));
    // "since" comes last, because find_steps passes over a folder without it: a step that is half
    // made does not count.
    TRY(base::write_file(step.folder / "until", ""));
    TRY(base::write_file(step.folder / "since", ""));
    step.last_change = time_of(step.folder / "since").value_or(Time::clock::now());
    return step;
}

base::Result<void> keep_entry(UndoStep& step, const Path& entry, InPlace in_place, SaveCopies& copies) {
    // The program may end in the middle of this change.
    constexpr auto longest_change = 5s;
    // Suppose a change begins at 12:00:00. "until" then says 12:00:05, so a file written at
    // 12:00:02 still passes as the title's if the program ends there. Otherwise note_change sets
    // "until" back to the last change.
    set_until(step, Time::clock::now() + longest_change);
    return keep_name(step, entry.lexically_relative(home_of(step)), in_place, copies);
}

void note_change(UndoStep& step, const Path& entry) {
    // A shared folder's clock is another computer's.
    const auto time = base::is_file(entry) ? time_of(entry) : std::nullopt;
    if (base::path_exists(entry))
        step.last_change = std::max(step.last_change, time.value_or(Time::clock::now()));
    set_until(step, step.last_change);
}

std::set<Path> files_of(const Path& folder, const Path& name) {
    std::set<Path> files;
    add_files(folder, name, files);
    return files;
}

Path sums_file(const UndoStep& step) {
    return step.folder / "sums";
}

base::Result<void> write_sums(const UndoStep& step, const std::set<Path>& names, SaveCopies& copies) {
    // A set holds a file once even when two names cover it. Names that are gone add nothing, and
    // an empty list is valid too: such a step counts as finished.
    std::set<Path> files;
    for (const Path& name : names) files.merge(files_of(home_of(step), name));
    std::string text;
    for (const Path& file : files)
        text += copies.sum_of(home_of(step) / file) + portable_text(file) + end_of_line;
    return base::write_file(sums_file(step), text + sum_of_text(text));
}

base::Result<void> take_back(const UndoStep& step) {
    // A file that was deleted and made again is in both new/ and old/. The new ones have to go
    // first; the other order would delete what was just put back.
    for (const Path& name : files_of(step.folder / "new", "")) TRY(base::remove_tree(home_of(step) / name));
    TRY(move_back(step.folder / "old", home_of(step)));
    forget_step(step);
    return {};
}

void release_step(const UndoStep& step) {
    // Without this file the rest means nothing, however little of it is gone.
    std::ignore = base::remove_tree(step.folder / "since");
}

void forget_step(const UndoStep& step) {
    release_step(step);
    std::ignore = base::remove_tree(step.folder);
}

void undo_interrupted_save(const Path& save) {
    std::vector<UndoStep> steps = find_steps(save);
    // With steps 7, 6 and 5, of which only 6 was finished, 7 is taken back, the loop stops at 6,
    // and then 5 and 6 are dropped.
    while (!steps.empty()) {
        const UndoStep& latest = steps.front();
        if (was_finished(latest)) break;
        if (!is_as_title_left_it(latest)) {
            host_archive_log.info("fs: a save was interrupted, but another one is there now");
            break;
        }
        const auto taken_back = take_back(latest);
        if (!taken_back) {
            host_archive_log.error("fs: could not put back the save from before an interrupted one, {}",
                                   taken_back.error());
            // The steps stay on the disk, so that the next start can try again.
            return;
        }
        host_archive_log.warn("fs: a save was interrupted, so the one before it is there again");
        steps.erase(steps.begin());
    }
    // The oldest go first. If the program ends in between, the latest is still there to stop the
    // loop above; an older one left alone could be taken back although a later save was finished.
    for (; !steps.empty(); steps.pop_back()) forget_step(steps.back());
    std::ignore = base::remove_tree(undo_folder(save));
}

} // namespace core
