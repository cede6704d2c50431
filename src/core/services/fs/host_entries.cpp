/*
 * Sends each question or change about an entry to the running title's save or to the host's disk.
 * Each function supplies two actions, one for either side: `look` picks between them for
 * questions, and the keeper gets both for changes. Where a change can make something larger on the
 * host, the host's action asks for room before it writes, so that a full disk is noticed while the
 * old contents are still there.
 */
#include "core/services/fs/host_entries.h"

#include <algorithm>

#include "base/files.h"
#include "base/text.h"
#include "core/saves/disk_room.h"
#include "fs/region.h"

namespace core::host_entry {

namespace {

using base::EntryKind;

/// Asks the save or the host, whichever has the entry.
auto look(const SaveKeeper* keeper, const Path& entry, auto in_save, auto on_host) {
    // The save answers only if there is one now and it has a name for this entry. In all other
    // cases the host is asked.
    const TitleSave* const save = keeper ? keeper->save() : nullptr;
    const auto name = save ? keeper->name_of(entry) : std::nullopt;
    if (name) return in_save(*save, *name);
    // A default value, such as 0, false or EntryKind::none, may mean that nothing is there or that
    // the disk failed, so it is checked against the save last seen. Types that cannot be compared
    // or made by default skip this.
    auto answer = on_host();
    // A disk that does not answer seems to have nothing.
    if constexpr (std::regular<decltype(answer)>)
        if (const TitleSave* const last =
                keeper && answer == decltype(answer)() ? keeper->last_seen() : nullptr) {
            const auto ask = [&](const auto& last_name) {
                return last_name ? in_save(*last, *last_name) : answer;
            };
            // If that save agrees, the host's answer stands. If it knows more, say 300 bytes where
            // the host says 0, the keeper looks again first. The save's answer then counts if the
            // entry still has a name in it, and the host's if not.
            if (ask(keeper->name_of(entry)) == answer) return answer;
            keeper->look_again();
            return ask(keeper->name_of(entry));
        }
    return answer;
}

// Without a keeper there is no save, so the host's action runs directly and its result is passed
// on.
base::Result<void> change(SaveKeeper* keeper, const Path& entry, const SaveKeeper::ChangeInSave& in_save,
                          const std::function<base::Result<void>()>& on_host) {
    return keeper ? keeper->change(entry, in_save, on_host) : on_host();
}

} // namespace

EntryKind kind_of(const SaveKeeper* keeper, const Path& entry) {
    return look(
        keeper, entry, [](auto& save, auto& name) { return save.kind_of(name); },
        [&] { return base::kind_of_entry(entry); });
}

bool exists(const SaveKeeper* keeper, const Path& entry) {
    return look(
        keeper, entry, [](auto& save, auto& name) { return save.kind_of(name) != EntryKind::none; },
        [&] { return base::path_exists(entry); });
}

bool is_folder(const SaveKeeper* keeper, const Path& entry) {
    return look(
        keeper, entry, [](auto& save, auto& name) { return save.kind_of(name) == EntryKind::folder; },
        [&] { return base::is_folder(entry); });
}

u64 size_of(const SaveKeeper* keeper, const Path& file) {
    return look(
        keeper, file, [](auto& save, auto& name) { return save.size_of(name); },
        [&] { return base::size_of_file(file).value_or(0); });
}

size_t read_at(const SaveKeeper* keeper, const Path& file, u64 offset, std::span<u8> destination) {
    // The keeper hears of every read, whichever side then answers it.
    if (keeper) keeper->note_read(file);
    return look(
        keeper, file, [&](auto& save, auto& name) { return save.read(name, offset, destination); },
        [&] { return base::read_file_at(file, offset, destination); });
}

base::Result<std::vector<FolderEntry>> list(const SaveKeeper* keeper, const Path& folder) {
    using Entries = base::Result<std::vector<FolderEntry>>;
    return look(
        keeper, folder, [](auto& save, auto& name) { return save.list(name); },
        [&]() -> Entries {
            const auto paths = base::list_folder(folder);
            TRY(paths);
            std::vector<FolderEntry> entries;
            for (const Path& path : *paths) {
                const std::string name = base::path_to_text(path.filename());
                const auto size = base::size_of_file(path);
                const bool is_folder = base::is_folder(path);
                // An entry with neither a size nor a folder behind it, such as a link to nothing,
                // is left out. A link to a folder stays in the list, but not as a folder.
                if (size || is_folder)
                    entries.push_back({name, is_folder && !base::is_link(path), size.value_or(0)});
            }
            return entries;
        });
}

base::Result<void> write_at(SaveKeeper* keeper, const Path& file, u64 offset, std::span<const u8> bytes) {
    return change(
        keeper, file, [&](auto& save, auto& name) { return save.write(name, offset, bytes); },
        [&]() -> base::Result<void> {
            // A file of 100 bytes that gets 20 at offset 150 ends at 170, and 70 bytes are asked
            // for, as the gap counts too. Filling 20 bytes of a hole inside the file asks for 20.
            // The sum saturates because a wrapped one would look small and pass the check.
            const u64 size = base::size_of_file(file).value_or(0);
            const u64 end = std::max(fs::saturating_add(offset, bytes.size()), size);
            // Otherwise the file does not grow and has no hole to fill, so it needs no more room on the disk.
            if (end > base::size_on_disk(file))
                TRY(require_room(file.parent_path(), std::max<u64>(end - size, bytes.size())));
            return base::write_file_at(file, offset, bytes);
        });
}

base::Result<void> set_size(SaveKeeper* keeper, const Path& file, u64 size) {
    return change(
        keeper, file, [&](auto& save, auto& name) { return save.resize(name, size); },
        [&]() -> base::Result<void> {
            // A missing file ends here with an error and is not made. Growing from 100 to 250
            // bytes asks for 150; shrinking asks for nothing.
            const auto before = base::size_of_file(file);
            TRY(before);
            if (size > *before) TRY(require_room(file.parent_path(), size - *before));
            return base::set_file_size(file, size);
        });
}

base::Result<void> make_file(SaveKeeper* keeper, const Path& file, u64 size) {
    return change(
        keeper, file, [&](auto& save, auto& name) { return save.make_file(name, size); },
        [&]() -> base::Result<void> {
            // Even an empty file takes some room on the disk.
            TRY(require_room(file.parent_path(), size));
            // Written anew before the resize, since set_file_size alone would keep the bytes of a
            // file that was already there.
            TRY(base::write_file(file, ""));
            return base::set_file_size(file, size);
        });
}

base::Result<void> make_folder(SaveKeeper* keeper, const Path& folder) {
    return change(
        keeper, folder, [](auto& save, auto& name) { return save.make_folder(name); },
        [&]() -> base::Result<void> {
            TRY(require_room(folder.parent_path(), 0));
            return base::create_folders(folder);
        });
}

// The change goes to the keeper under the new path. The old name is looked up only when the save's
// action runs.
base::Result<void> rename(SaveKeeper* keeper, const Path& from, const Path& to) {
    return change(
        keeper, to,
        [&](auto& save, auto& name) { return save.rename(keeper->name_of(from).value_or(""), name); },
        [&] { return base::rename_file(from, to); });
}

// On the host a folder goes with everything in it, so a caller that wants only empty folders
// removed must check that first.
base::Result<void> remove(SaveKeeper* keeper, const Path& entry) {
    return change(
        keeper, entry, [](auto& save, auto& name) { return save.remove(name); },
        [&] { return base::remove_tree(entry); });
}

base::Result<void> empty_folder(SaveKeeper* keeper, const Path& folder) {
    return change(
        keeper, folder, [](auto& save, auto& name) { return save.make_folder(name); },
        [&]() -> base::Result<void> {
            const auto entries = base::list_folder(folder);
            TRY(entries);
            // The folder itself stays. The first entry that cannot be removed ends the loop, and
            // those after it are kept.
            for (const Path& entry : *entries) TRY(base::remove_tree(entry));
            return {};
        });
}

} // namespace core::host_entry
