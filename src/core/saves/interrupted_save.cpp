#include "core/saves/interrupted_save.h"

#include <algorithm>
#include <chrono>

#include "base/text.h"
#include "core/saves/disk_room.h"
#include "core/saves/log.h"
#include "core/saves/write_layer.h"

namespace core {

namespace {

using namespace save_change;
using Path = std::filesystem::path;

/// A name such as "<save> found 2026-12-28 21.14.07". The time is that of the interrupted save, so that the
/// next start finds the same name if this one is interrupted too.
Path path_beside(const Path& save, std::string_view what, const SaveJournal& journal) {
    using namespace std::chrono;
    const sys_time<milliseconds> moment{milliseconds(journal.saved_at)};
    const auto day = floor<days>(moment);
    const year_month_day date(day);
    const hh_mm_ss time(floor<seconds>(moment - day));
    return Path(save) += fmt::format(" {} {:04}-{:02}-{:02} {:02}.{:02}.{:02}", what, int(date.year()),
                                     unsigned(date.month()), unsigned(date.day()), time.hours().count(),
                                     time.minutes().count(), time.seconds().count());
}

/// Whether the program can have left the file like this while it changed it. Each byte is then the old or the
/// new one, or else a zero from `kept` on, where the file had grown but was not written yet.
bool is_mixture(const File& found, const File& before, const File& after, u64 kept) {
    if (found.size < kept || found.size > std::max(before.size, after.size)) return false;
    return std::ranges::all_of(found.pages, [&](const auto& entry) {
        const auto& [index, page] = entry;
        const auto byte_of = [&](const File& file, size_t at) -> u8 {
            const auto other = file.pages.find(index);
            return other == file.pages.end() || at >= other->second->size() ? 0 : (*other->second)[at];
        };
        for (size_t at = 0; at < page->size(); ++at) {
            const u8 byte = (*page)[at];
            const bool may_be_new = byte == 0 && index * File::page_size + at >= kept;
            if (byte != byte_of(before, at) && byte != byte_of(after, at) && !may_be_new) return false;
        }
        return true;
    });
}

/// Whose version of an entry is in the folder.
enum class Origin { before, interrupted_save, somebody_else };

/// Where the entry `found` at `name` comes from, if the layer had begun to go into the folder. Null stands
/// for a missing entry.
Origin origin_of(const SaveLayer& layer, const std::string& name, const SaveChange* found,
                 const SaveChange* before, const SaveChange* after) {
    if (are_same(found, before)) return Origin::before;
    const File* const changed = layer.find_file(name);
    const u64 kept = changed ? changed->kept : 0;
    // While an entry is replaced, there is nothing in its place for a moment.
    const bool changes = layer.find(name) || layer.hides(name);
    if (are_same(found, after) || (changes && !found && kept == 0)) return Origin::interrupted_save;
    if (!changes || !found || !std::holds_alternative<File>(*found)) return Origin::somebody_else;

    static const File nothing;
    const auto file_of = [](const SaveChange* entry) -> const File& {
        const File* const file = entry ? std::get_if<File>(entry) : nullptr;
        return file ? *file : nothing;
    };
    return is_mixture(file_of(found), file_of(before), file_of(after), kept) ? Origin::interrupted_save
                                                                             : Origin::somebody_else;
}

/// Compares the folder as it is now with the save before and after the interrupted changes.
struct Comparison {
    /// Whether any of the title's own entries has this origin.
    bool has(Origin origin) const {
        const SaveJournal& first = journals.front();
        const WholeSave next = changed_save(first.before, *first.layer);
        return std::ranges::any_of(own, [&](const std::string& name) {
            const SaveChange *const now = found.find(name), *const old = before.find(name);
            const Origin found_origin = first.has_begun
                                            ? origin_of(*first.layer, name, now, old, next->find(name))
                                        : are_same(now, old) ? Origin::before
                                                             : Origin::somebody_else;
            return found_origin == origin;
        });
    }
    bool is_gone() const { return before.find("") && !found.find(""); }

    /// The changes that turn the folder into the interrupted save.
    SaveLayer repair() const {
        SaveLayer layer;
        for (const std::string& name : all) {
            const SaveChange *const wanted = after.find(name), *const now = found.find(name);
            if (are_same(wanted, now) || (!wanted && layer.hides(name))) continue;
            layer.put(name, wanted ? *wanted : SaveChange(Removed()));
        }
        return layer;
    }

    const std::vector<SaveJournal>& journals;
    const SaveLayer &before, &after;
    /// `own` has the names that the title has read or saved, and `all` also those of everything else in the
    /// save before or after.
    NameSet own, all;
    /// What the folder has now of `all`.
    SaveLayer found;
};

base::Result<Comparison> compare(const Path& save, const std::vector<SaveJournal>& journals,
                                 const SaveLayer& after) {
    const SaveLayer& before = *journals.front().before;
    NameSet own = journals.back().used;
    for (const SaveJournal& journal : journals)
        for (const auto& [name, change] : journal.layer->changes) own.insert(name);
    NameSet all = own;
    for (const SaveLayer* const whole : {&before, &after})
        for (const auto& [name, entry] : whole->changes) all.insert(name);

    SaveLayer found;
    for (const std::string& name : all) {
        auto entry = read_save_entry(save, name);
        TRY(entry);
        if (*entry) found.changes.emplace(name, std::move(**entry));
    }
    return Comparison{journals, before, after, std::move(own), std::move(all), std::move(found)};
}

/// Whether a file in the folder has become shorter than the part of it that the layer keeps.
bool lacks_kept_part(const Path& save, const SaveLayer& layer) {
    return std::ranges::any_of(layer.changes, [&](const auto& entry) {
        const auto& [name, change] = entry;
        const File* const file = std::get_if<File>(&change);
        const Path path = Path(save) += base::text_to_path(name);
        return file && file->kept > base::size_of_file(path).value_or(0);
    });
}

void write_tree_to_disk(const Path& path) {
    if (base::is_folder(path))
        for (const Path& entry : base::list_folder(path).value_or({})) write_tree_to_disk(entry);
    std::ignore = base::write_to_disk(path);
}

/// Copies the whole folder, with other people's files in it. Returns when the disk has the copy.
base::Result<void> copy_save(const Path& save, const Path& copy) {
    const Path unfinished = Path(copy) += ".new";
    TRY(base::remove_tree(unfinished));
    if (const auto copied = base::copy_dir_recursive(save, unfinished); !copied) {
        std::ignore = base::remove_tree(unfinished);
        return copied;
    }
    if (const auto format = base::read_file(Path(save) += format_name))
        TRY(base::write_file_durably(Path(copy) += format_name, *format));
    write_tree_to_disk(unfinished);
    TRY(base::rename_file(unfinished, copy));
    return base::write_to_disk(save.parent_path());
}

/// What can be done with an interrupted save. None of this changes the folder itself, so it can be tried
/// again after a failure.
struct Settlement {
    base::Result<void> keep_found(const Path& place) {
        TRY(copy_save(save, place));
        result.notice =
            fmt::format("The last save was interrupted when Morvek ended, and is finished now. What was "
                        "found in its place is kept in {}.",
                        base::path_to_text(place));
        return {};
    }

    base::Result<void> keep_interrupted(const SaveLayer& interrupted) {
        const Path place = path_beside(save, "interrupted", result.journals.back());
        TRY(write_layer(interrupted, place));
        result.notice = fmt::format(
            "The last save was interrupted when Morvek ended, and the game {} since. The interrupted "
            "one is kept in {}.",
            base::list_folder(save).value_or({}).empty()
                ? "starts anew, as its files have been removed"
                : "goes on with another one, which has been put in its place",
            base::path_to_text(place));
        return replace_journals({});
    }

    /// For a folder that has parts of the interrupted save among somebody else's changes.
    base::Result<void> repair(const Comparison& now) {
        const SaveJournal& last = result.journals.back();
        const Path first_place = path_beside(save, "found", last);
        Path place = first_place;
        for (u32 number = 2; base::path_exists(place); ++number)
            place = Path(first_place) += fmt::format(" ({})", number);
        TRY(keep_found(place));
        SaveJournal whole{.number = free_number(last.number, result.journals),
                          .saved_at = last.saved_at,
                          .layer = std::make_shared<const SaveLayer>(now.repair()),
                          .before = std::make_shared<const SaveLayer>(now.found),
                          .used = now.own,
                          .has_begun = true};
        // If the disk does not get this journal, the older ones still count.
        TRY(files.write(whole));
        TRY(files.begin(whole));
        return replace_journals({std::move(whole)});
    }

    /// Drops the oldest journal first: if the program ends in between, those that are left still lead to the
    /// same save.
    base::Result<void> replace_journals(std::vector<SaveJournal> journals) {
        for (const SaveJournal& journal : result.journals) TRY(files.drop(journal.number));
        result.journals = std::move(journals);
        return {};
    }

    const Path& save;
    JournalFiles& files;
    InterruptedSave result;
};

} // namespace

base::Result<InterruptedSave> settle_interrupted_save(const Path& save, JournalFiles& files) {
    auto left = files.read();
    TRY(left);
    if (left->empty()) return InterruptedSave{};
    if (base::is_link(save) && !base::is_folder(save)) return base::fail("its disk is away");

    Settlement settlement{save, files, {.journals = std::move(*left)}};
    const std::vector<SaveJournal>& journals = settlement.result.journals;
    WholeSave interrupted = journals.front().before;
    for (const SaveJournal& journal : journals) interrupted = changed_save(interrupted, *journal.layer);
    if (!interrupted) {
        // The save is too large to be compared, or nobody knows what it was before.
        SaveLayer changes;
        for (const SaveJournal& journal : journals) changes.add(*journal.layer);
        const Path place = path_beside(save, "found", journals.back());
        constexpr u64 room_for_copy = 256 << 20;
        if (lacks_kept_part(save, changes)) {
            TRY(settlement.keep_interrupted(changes));
        } else if (base::is_folder(save) && !base::path_exists(place) && require_room(save, room_for_copy)) {
            const auto kept = settlement.keep_found(place);
            // Without room for a copy the save is finished all the same, as most probably nobody has changed
            // the folder.
            if (!kept && !is_want_of_room(kept.error())) return kept.error();
        }
        return std::move(settlement.result);
    }

    const auto now = compare(save, journals, *interrupted);
    TRY(now);
    if (now->is_gone() || (now->has(Origin::somebody_else) && !now->has(Origin::interrupted_save)))
        TRY(settlement.keep_interrupted(*interrupted));
    else if (now->has(Origin::somebody_else))
        TRY(settlement.repair(*now));
    return std::move(settlement.result);
}

} // namespace core
