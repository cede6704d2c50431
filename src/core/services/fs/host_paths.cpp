/*
 * Finds the place on the host that a title's path or a saved host path leads to, and builds the
 * paths of the archives' folders. Both searches end in append_names, which goes down from a folder
 * name by name and gives up when a name is not plain or a link leads out. For a saved path, the
 * part below the user folder is cut out first and the archive's folder is built anew, so that a
 * path from another computer leads into this user folder.
 */
#include "core/services/fs/host_paths.h"

#include <algorithm>
#include <span>

#include "base/files.h"
#include "base/text.h"
#include "core/id_path.h"
#include "core/services/fs/folder_names.h"
#include "core/services/fs/host_entries.h"

namespace core {

namespace {

using base::EntryKind;
using Path = std::filesystem::path;
using Elements = std::vector<std::string>;

/// The names in a path, without empty ones and ".".
Elements split_elements(std::string text) {
    // Either slash separates names, whatever the host uses, so "\a//./b" gives "a" and "b". A ".."
    // stays in the list.
    std::ranges::replace(text, '\\', '/');
    Elements elements;
    for (const std::string_view element : base::split(text, '/'))
        if (!element.empty() && element != ".") elements.emplace_back(element);
    return elements;
}

/// The names in a path, also without "..".
Elements downward_elements(const Path& path) {
    Elements elements = split_elements(base::path_to_text(path));
    // Dropped and not followed: "a/../b" gives "a" and "b".
    std::erase(elements, "..");
    return elements;
}

/// The place that `names` lead to below `folder`. Nothing if they lead out of it, through a link for example.
/// Names of missing entries stay as they are.
std::optional<HostPlace> append_names(const Path& folder, std::span<const std::string> names,
                                      const SaveKeeper* keeper = nullptr, bool ignores_case = false) {
    // The folder counts as one even before it has been made, so names can be placed in a new
    // archive.
    HostPlace place{folder, EntryKind::folder};
    for (const std::string& name : names) {
        // Checked before the join, because joining an absolute path would throw away the folder in
        // front of it.
        if (!is_plain_host_name(name)) return std::nullopt;
        Path entry = place.path / base::text_to_path(name);
        EntryKind kind = EntryKind::none;
        // Below a file or a missing entry there is nothing to look up, so the remaining names are
        // only appended, with the kind `none`.
        if (place.kind == EntryKind::folder) {
            kind = host_entry::kind_of(keeper, entry);
            // The exact spelling wins. Only if it is missing is another one searched, and `entry`
            // then takes the spelling on the disk.
            const auto other =
                ignores_case && kind == EntryKind::none ? find_in_any_case(place.path, name) : std::nullopt;
            if (other) kind = base::kind_of_entry(entry = *other);
        }
        if (kind == EntryKind::link) {
            // Measured against the topmost folder, so a link may lead to any other part of the
            // archive. It then takes the kind of its target, and the walk can go on through it.
            if (!base::lies_in(entry, folder)) return std::nullopt;
            kind = base::is_folder(entry) ? EntryKind::folder : EntryKind::file;
        }
        place = {std::move(entry), kind};
    }
    return place;
}

// False past the end, so callers need not check the length first.
bool is_named(const Elements& elements, size_t index, std::string_view name) {
    return index < elements.size() && base::equal_ignoring_ascii_case(elements[index], name);
}

bool is_archive_folder_name(const Elements& elements, size_t index) {
    const auto is = [&](size_t at, std::string_view name) { return is_named(elements, at, name); };
    // With nothing after it, such a name does not say which archive is meant.
    if (is(index, "extdata") || is(index, "savedata")) return index + 1 < elements.size();
    return is(index, "sdmc") || (is(index, "nand") && is(index + 1, "system-save"));
}

/// Where in a saved path the part below the user folder begins. It may be the user folder of another
/// computer.
std::optional<size_t> find_tail(const Elements& elements) {
    // Searches for the last "user": in "/home/user/emu/user/sdmc/a" the tail begins at "sdmc".
    // Without any, this ends at 0 and the path's first name is tried.
    size_t after_user = elements.size();
    while (after_user > 0 && !base::equal_ignoring_ascii_case(elements[after_user - 1], "user")) --after_user;
    if (is_archive_folder_name(elements, after_user)) return after_user;

    // Helps when the user folder had another name, or when a folder inside the archive is called
    // "user", as in "user/sdmc/user/x".
    for (size_t index = 0; index < elements.size(); ++index)
        if (is_archive_folder_name(elements, index)) return index;
    return std::nullopt;
}

/// What follows the user folder in a saved path.
std::optional<Elements> saved_tail(const Path& saved, const Path& user_dir) {
    if (saved.native().size() > max_path_length) return std::nullopt;
    const Elements elements = downward_elements(saved);
    const Elements own = downward_elements(user_dir);
    // The user folder may have any name, so its own names are compared first. The size check also
    // keeps std::equal from running past the end of `elements`.
    const bool is_own = saved.has_root_directory() == user_dir.has_root_directory() &&
                        elements.size() > own.size() && std::equal(own.begin(), own.end(), elements.begin());
    const auto start = is_own ? own.size() : find_tail(elements);
    if (!start) return std::nullopt;
    return Elements(elements.begin() + *start, elements.end());
}

// The archive that the first names of a saved path stand for, with its folder below the present
// user folder.
struct ArchiveFolder {
    ArchiveId archive;
    Path folder;
    /// How many names the folder's path has below the user folder.
    size_t depth;
};

/// Makes the folder's path anew from the id in `tail`, so that no other spelling of a name can lead
/// elsewhere.
std::optional<ArchiveFolder> archive_folder_of(const Elements& tail, const Path& user_dir, u64 program_id) {
    const auto is = [&](size_t at, std::string_view name) { return is_named(tail, at, name); };
    if (is(0, "sdmc")) return ArchiveFolder{ArchiveId::sd_card, sd_card_dir(user_dir), 1};

    const bool shared = is(0, "extdata") && is(1, "shared"), system = is(0, "nand") && is(1, "system-save");
    // The id is the last of these names: third in "extdata/shared/<id>" and
    // "nand/system-save/<id>", second in "extdata/<id>" and "savedata/<id>".
    const size_t depth = shared || system ? 3 : 2;
    const auto id = tail.size() >= depth ? base::parse_integer<u64>(tail[depth - 1], 16) : std::nullopt;
    if (!id) return std::nullopt;
    if (system) return ArchiveFolder{ArchiveId::system_save_data, system_save_dir(user_dir, *id), depth};
    // The saved id must be a number, but the folder is made from `program_id`.
    if (is(0, "savedata"))
        return ArchiveFolder{ArchiveId::save_data, savedata_dir(user_dir, program_id), depth};
    if (!is(0, "extdata")) return std::nullopt;
    return ArchiveFolder{shared ? ArchiveId::shared_extra_data : ArchiveId::extra_data,
                         extdata_dir(user_dir, *id, shared), depth};
}

} // namespace

Path savedata_dir(const Path& user_dir, u64 program_id) {
    return path_of_id(user_dir / "savedata", program_id);
}

Path extdata_dir(const Path& user_dir, u64 id, bool shared) {
    return path_of_id(shared ? user_dir / "extdata" / "shared" : user_dir / "extdata", id);
}

Path system_save_dir(const Path& user_dir, u64 id) {
    return path_of_id(user_dir / "nand" / "system-save", id);
}

Path sd_card_dir(const Path& user_dir) {
    return user_dir / "sdmc";
}

// `+=` extends the last name itself, where `/` would add a new one.
Path format_file_path(const Path& folder) {
    return Path(folder) += format_name;
}

FsOutcome<HostPlace> host_archive_resolve(const Path& folder, std::string_view path, bool ignores_case,
                                          const SaveKeeper* keeper) {
    // read_fs_path reads up to one character too many, so a path that is too long is still too
    // long here.
    if (path.size() > max_path_length) return fs_result::invalid_path;
    auto place = append_names(folder, split_elements(std::string(path)), keeper, ignores_case);
    if (!place) return fs_result::invalid_path;
    return std::move(*place);
}

std::optional<ArchivePlace> rebase_host_path(const Path& saved, const Path& user_dir, u64 program_id) {
    const auto tail = saved_tail(saved, user_dir);
    const auto found = tail ? archive_folder_of(*tail, user_dir, program_id) : std::nullopt;
    if (!found) return std::nullopt;
    // Gets no keeper and no case rule, so names are looked up on the host as they are spelled.
    auto place = append_names(found->folder, std::span(*tail).subspan(found->depth));
    if (!place) return std::nullopt;
    // The last value tells whether the path goes below the archive's folder: true for "sdmc/a",
    // false for "sdmc" alone.
    return ArchivePlace{found->archive, std::move(place->path), tail->size() > found->depth};
}

} // namespace core
