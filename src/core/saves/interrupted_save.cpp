#include "core/saves/interrupted_save.h"

#include <algorithm>

#include <fmt/chrono.h>

#include "base/text.h"

namespace core {

namespace {

using Path = std::filesystem::path;

/// Such as "<save> found 2026-12-28 21.14.07", with the time of the interrupted save.
Path path_beside(const Path& folder, std::string_view what, const SaveJournal& journal) {
    using namespace std::chrono;
    const sys_time<seconds> moment(floor<seconds>(milliseconds(journal.saved_at)));
    const Path first = Path(folder) += fmt::format(" {} {:%Y-%m-%d %H.%M.%S}", what, moment);
    Path place = first;
    for (u32 number = 2; base::path_exists(place); ++number)
        place = Path(first) += fmt::format(" ({})", number);
    return place;
}

/// Whether one of the title's own entries in the folder comes from somebody else, and whether one comes from
/// the interrupted save.
struct Comparison {
    bool has_others = false, has_parts = false;
};

base::Result<Comparison> compare(const Path& folder, const SaveJournal& journal) {
    Comparison now;
    for (const auto& [name, known] : journal.looks) {
        const Look look = read_save_entry(folder, name).look(), wanted = journal.save.look_at(name);
        const auto is_known = [&](Look one) { return std::ranges::find(known, one) != known.end(); };
        if (look == any_file && !is_known(any_file))
            return base::fail("{} cannot be read", base::path_to_text(path_of(folder, name)));
        const bool is_ours =
            is_known(look) || is_known(any_file) || look == wanted ||
            (look == nothing_there && base::path_exists(passing_path(path_of(folder, name))));
        now.has_others |= !is_ours;
        now.has_parts |= is_ours && look != known.front();
    }
    return now;
}

/// Keeps a copy of `save`, which gets its name once it is whole. Gives its path.
base::Result<Path> keep_beside(const Path& folder, std::string_view what, const SaveJournal& journal,
                               const TitleSave& save) {
    TitleSave whole = save;
    Looks looks;
    for (auto& [name, entry] : whole.entries) {
        looks[name] = {nothing_there};
        if (save.kind_of(name) == base::EntryKind::file) entry = *save.find(name);
    }
    const Path passing = Path(folder) += ".kept", format = Path(passing) += format_name;
    const auto clear = [&] {
        for (const Path& entry : {passing, format}) std::ignore = base::remove_tree(entry);
    };
    clear();
    if (const auto put = put_into_folder(whole, looks, passing); !put) {
        clear();
        return put.error();
    }
    const Path place = path_beside(folder, what, journal);
    if (base::path_exists(format)) TRY(base::rename_file(format, Path(place) += format_name));
    TRY(base::rename_file(passing, place));
    TRY(base::write_to_disk(folder.parent_path()));
    return place;
}

} // namespace

base::Result<SaveJournal> settle_interrupted_save(const Path& folder, std::optional<std::string>& notice) {
    auto last = find_journal(folder);
    TRY(last);
    if (last->is_empty()) return last;
    if (base::is_link(folder) && !base::is_folder(folder)) return base::fail("its disk is away");
    // The program may have been killed before the disk had it, and older ones are written over soon.
    std::ignore = write_journal_to_disk(folder, *last);
    const auto now = compare(folder, *last);
    TRY(now);
    const bool has_gone = last->looks.at("").front() != nothing_there && !base::is_folder(folder);
    if (!now->has_others && !has_gone) return last;

    if (now->has_parts && !has_gone) {
        const TitleSave found = read_save(folder, UINT64_MAX);
        const auto place = keep_beside(folder, "found", *last, found);
        TRY(place);
        for (auto& [name, known] : last->looks) known = {found.look_at(name)};
        notice = fmt::format("The last save was interrupted when Morvek ended, and is finished now. What was "
                             "found in its place is kept in {}.",
                             base::path_to_text(*place));
        return last;
    }

    const auto place = keep_beside(folder, "interrupted", *last, last->save);
    TRY(place);
    for (const auto& [name, looks] : last->looks)
        std::ignore = base::remove_tree(passing_path(path_of(folder, name)));
    TRY(finish_journal(folder, *last));
    notice = fmt::format("The last save was interrupted when Morvek ended, and the game {} since. The "
                         "interrupted one is kept in {}.",
                         base::list_folder(folder).value_or({}).empty()
                             ? "starts anew, as its files have been removed"
                             : "goes on with another one, which has been put in its place",
                         base::path_to_text(*place));
    last->looks.clear();
    return last;
}

} // namespace core
