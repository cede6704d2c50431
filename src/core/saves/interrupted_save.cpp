#include "core/saves/interrupted_save.h"

#include <algorithm>

#include <fmt/chrono.h>

#include "base/clock.h"
#include "base/text.h"

namespace core {

namespace {

using Path = std::filesystem::path;

/// Such as "<save> found 2026-12-28 21.14.07", by the player's clock.
Path path_beside(const Path& folder) {
    using namespace std::chrono;
    const sys_time<seconds> now(floor<seconds>(milliseconds(base::local_time_ms())));
    const Path first = Path(folder) += fmt::format(" found {:%Y-%m-%d %H.%M.%S}", now);
    Path place = first;
    for (u32 number = 2; base::path_exists(place); ++number)
        place = Path(first) += fmt::format(" ({})", number);
    return place;
}

/// Whether one of the title's own entries in the folder comes from somebody else.
bool is_changed(const Path& folder, const SaveJournal& journal, const TitleSave& found) {
    return std::ranges::any_of(journal.looks, [&](const auto& own) {
        const auto& [name, known] = own;
        const Look now = found.look_at(name);
        // On a full disk, the old file goes before the new one is written.
        if (now == nothing_there && base::path_exists(passing_path(path_of(folder, name)))) return false;
        return now != journal.save.look_at(name) && !known.contains(now) && !known.contains(any_file);
    });
}

/// Keeps a copy of what was found, in a folder that gets its name once it is whole. Gives a sentence on that.
base::Result<std::string> keep_beside(const Path& folder, TitleSave found) {
    if (!found.entries.contains("")) return std::string();
    Looks looks;
    for (auto& [name, entry] : found.entries) {
        looks[name] = {nothing_there};
        if (found.kind_of(name) == base::EntryKind::file) entry = SavedEntry(*found.find(name));
        if (entry.look() == any_file)
            return base::fail("{} cannot be read", base::path_to_text(path_of(folder, name)));
    }
    const Path passing = Path(folder) += ".kept";
    std::ignore = base::remove_tree(passing);
    TRY(base::create_folders(passing));
    if (const auto put = put_into_folder(found, looks, passing / folder.filename()); !put) {
        std::ignore = base::remove_tree(passing);
        return put.error();
    }
    const Path place = path_beside(folder);
    TRY(base::rename_file(passing, place));
    TRY(base::write_to_disk(folder.parent_path()));
    return fmt::format(" What was found in its place is kept in {}.", base::path_to_text(place));
}

} // namespace

base::Result<SaveJournal> settle_interrupted_save(const Path& folder, std::optional<std::string>& notice) {
    auto last = find_journal(folder);
    TRY(last);
    if (last->is_empty()) return last;
    // The program may have been killed before the disk had it, and older ones are written over soon.
    std::ignore = write_journal_to_disk(folder, *last);
    auto found = read_save(folder, UINT64_MAX, &last->looks);
    TRY(found);
    if (!is_changed(folder, *last, *found)) return last;
    found = read_save(folder, UINT64_MAX);
    TRY(found);
    if (!is_changed(folder, *last, *found)) return last;

    const auto kept = keep_beside(folder, *found);
    TRY(kept);
    notice = "The last save was interrupted when Morvek ended, and is finished now." + *kept;
    // The next start must not take for somebody else's what this one is about to write.
    const u32 place = (last->place + 1) % journal_places;
    SaveJournal next{last->number + 1, {}, last->save, place};
    for (const auto* const save : {&*found, &last->save})
        for (const auto& [name, entry] : save->entries)
            if (entry.kind != base::EntryKind::link) next.looks[name] = {found->look_at(name)};
    if (write_journal(folder, next) && write_journal_to_disk(folder, next)) return next;
    last->looks = std::move(next.looks);
    return last;
}

} // namespace core
