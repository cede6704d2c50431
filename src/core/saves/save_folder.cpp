#include "core/saves/save_folder.h"

#include <set>

#include "base/bytes.h"
#include "base/city_hash.h"
#include "base/environment.h"
#include "base/links.h"
#include "base/text.h"
#include "core/host_name.h"
#include "core/saves/disk_room.h"

namespace core {

namespace {

using base::EntryKind;
using Path = std::filesystem::path;

/// No title gives its files such names.
constexpr const char* passing_end = ".being-saved";

/// The save's own folder may be a link, which counts as a folder.
EntryKind kind_of(const Path& folder, const std::string& name) {
    return name.empty() && base::is_folder(folder) ? EntryKind::folder
                                                   : base::kind_of_entry(path_of(folder, name));
}

bool lies_behind_link(const Path& folder, const std::string& name) {
    for (size_t end = name.find('/', 1); end != name.npos; end = name.find('/', end + 1))
        if (base::is_link(path_of(folder, name.substr(0, end)))) return true;
    return false;
}

base::Result<void> put_file(const std::vector<u8>& bytes, const Path& path) {
    const Path passing = passing_path(path);
    std::error_code unknown;
    // Without room for both files, the new one takes the old one's place on the disk. But a file with a
    // second name is somebody's backup.
    if (!require_room(path.parent_path(), bytes.size(), 0) &&
        std::filesystem::hard_link_count(path, unknown) == 1) {
        TRY(base::rename_file(path, passing));
        // The disk must not have the new bytes under the old name.
        TRY(base::write_to_disk(path.parent_path()));
    }
    TRY(base::create_folders(path.parent_path()));
    TRY(base::write_file(passing, bytes));
    TRY(base::write_to_disk(passing));
    base::copy_access(path, passing);
    TRY(base::rename_file(passing, path));
    // On a FAT disk, the name leads to the old file's place until the renamed file is synced once more.
    return base::write_to_disk(path);
}

/// Puts the entry where something of the kind `there` is now. Null only removes that.
base::Result<void> put_entry(const SavedEntry* entry, const Path& path, EntryKind there) {
    const EntryKind wanted = entry ? entry->kind : EntryKind::none;
    // A title makes no links, so this one is there already.
    if (wanted == EntryKind::link || (wanted == EntryKind::folder && there == wanted)) return {};
    // Only Windows refuses to remove or replace a read-only file.
    std::error_code unknown;
    if (base::on_windows && there == EntryKind::file)
        std::filesystem::permissions(path, std::filesystem::perms::owner_write,
                                     std::filesystem::perm_options::add, unknown);
    if (there != EntryKind::none && there != wanted) TRY(base::remove_tree(path));
    if (wanted == EntryKind::file)
        return entry->contents ? put_file(entry->contents->bytes, path) : base::Result<void>();
    std::ignore = base::remove_tree(passing_path(path));
    return entry ? base::create_folders(path) : base::Result<void>();
}

} // namespace

Path passing_path(const Path& file) {
    constexpr size_t longest = 200;
    return file.filename().native().size() > longest ? file.parent_path() / passing_end
                                                     : Path(file) += passing_end;
}

SavedEntry read_save_entry(const Path& folder, const std::string& name, u64 max_size) {
    const Path path = path_of(folder, name);
    SavedEntry entry{lies_behind_link(folder, name) ? EntryKind::none : kind_of(folder, name)};
    if (entry.kind == EntryKind::link)
        if (const auto place = base::place_in(folder, path))
            entry.target = place->empty() ? "" : '/' + base::path_to_text(place->generic_string());
    // Reading anything but a file, such as a pipe, might never end.
    if (entry.kind == EntryKind::file && base::is_file(path) &&
        base::size_of_file(path).value_or(0) <= max_size)
        if (auto bytes = base::read_file(path)) entry.hold(std::move(*bytes));
    entry.seal();
    return entry;
}

TitleSave read_save(const Path& folder, u64 max_size) {
    TitleSave save(folder);
    std::vector<std::string> names{std::string(format_name), ""};
    while (!names.empty()) {
        const std::string name = std::move(names.back());
        names.pop_back();
        SavedEntry entry = read_save_entry(folder, name, max_size);
        if (entry.kind == EntryKind::none) continue;
        if (entry.contents) max_size -= std::min<u64>(max_size, entry.contents->bytes.size());
        if (entry.kind == EntryKind::folder)
            for (const Path& path : base::list_folder(path_of(folder, name)).value_or({})) {
                const std::string inside = base::path_to_text(path.filename());
                if (is_plain_host_name(inside) && !inside.ends_with(passing_end))
                    names.push_back(name + '/' + inside);
            }
        save.entries.emplace(name, std::move(entry));
    }
    save.begin_anew();
    return save;
}

u64 stamp_of_save(const Path& folder) {
    std::string stamp;
    const auto add = [&](const Path& entry) {
        stamp += fmt::format("{} {} {}\n", base::path_to_text(entry), base::size_of_file(entry).value_or(0),
                             base::time_of_last_write(entry).value_or(0));
    };
    add(Path(folder) += format_name);
    std::error_code gone;
    for (std::filesystem::recursive_directory_iterator at(folder, gone), end; !gone && at != end;
         at.increment(gone))
        add(at->path());
    return base::city_hash64(base::bytes_of(stamp));
}

base::Result<void> put_into_folder(const TitleSave& save, const Looks& looks, const Path& folder) {
    // A stick that was pulled, say: whatever is made now would lie in its mount point, and be lost.
    if (!base::is_folder(folder.parent_path())) return base::fail("the folder of the saves has gone");
    std::set<Path> folders;
    for (const auto& [name, known] : looks) {
        if (known == std::vector{save.look_at(name)}) continue;
        const Path path = path_of(folder, name);
        if (lies_behind_link(folder, name))
            return base::fail("{} lies behind a link now", base::path_to_text(path));
        if (const auto put = put_entry(save.entry_at(name), path, kind_of(folder, name)); !put)
            return base::fail("{} cannot be changed: {}", base::path_to_text(path), put.error());
        folders.insert(path.parent_path());
    }
    for (const Path& changed : folders)
        if (base::is_folder(changed)) TRY(base::write_to_disk(changed));
    return {};
}

} // namespace core
