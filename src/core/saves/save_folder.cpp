#include "core/saves/save_folder.h"

#include "base/bytes.h"
#include "base/city_hash.h"
#include "base/environment.h"
#include "base/links.h"
#include "base/system_error.h"
#include "base/text.h"
#include "core/host_name.h"
#include "core/saves/disk_room.h"

namespace core {

namespace {

using base::EntryKind;
using Path = std::filesystem::path;

/// No title gives its files such names.
constexpr const char* passing_end = ".being-saved";

/// Fails while the disk does not answer, and for what lies behind a link, as that could be anywhere.
base::Result<EntryKind> kind_of(const Path& folder, const std::string& name) {
    for (size_t end = name.find('/', 1); end != name.npos; end = name.find('/', end + 1))
        if (base::is_link(path_of(folder, name.substr(0, end)))) return base::fail("it lies behind a link");
    const auto kind = base::find_entry(path_of(folder, name));
    if (!kind || *kind != EntryKind::link || !name.empty()) return kind;
    // The save's own folder may be a link, which counts as a folder.
    if (!base::is_folder(folder)) return base::fail("its disk is away");
    return EntryKind::folder;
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

base::Result<TitleSave> read_save(const Path& folder, u64 max_size, const Looks* only) {
    TitleSave save(folder);
    std::vector<std::string> names{std::string(format_name), ""};
    while (!names.empty()) {
        const std::string name = std::move(names.back());
        names.pop_back();
        const Path path = path_of(folder, name);
        const auto kind = kind_of(folder, name);
        TRY(kind);
        if (*kind == EntryKind::none) continue;
        SavedEntry& entry = save.entries[name];
        entry.kind = *kind;
        if (entry.kind == EntryKind::link)
            if (const auto place = base::place_in(folder, path))
                entry.target = place->empty() ? "" : '/' + base::path_to_text(place->generic_string());
        // Reading anything but a file, such as a pipe, might never end.
        if (entry.kind == EntryKind::file && (!only || only->contains(name)) && base::is_file(path) &&
            base::size_of_file(path).value_or(0) <= max_size)
            if (auto bytes = base::read_file(path)) {
                max_size -= std::min<u64>(max_size, bytes->size());
                entry.hold(std::move(*bytes));
            }
        if (entry.kind != EntryKind::folder) continue;
        const auto inside = base::list_folder(path);
        if (!inside && !name.empty() && base::is_access_denied(inside.error())) {
            // The disk's own "lost+found", say, which no title can use or remove.
            save.entries.erase(name);
            continue;
        }
        TRY(inside);
        for (const Path& each : *inside) {
            const std::string last = base::path_to_text(each.filename());
            if (is_plain_host_name(last) && !last.ends_with(passing_end)) names.push_back(name + '/' + last);
        }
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
    constexpr auto options = std::filesystem::directory_options::skip_permission_denied;
    for (std::filesystem::recursive_directory_iterator at(folder, options, gone), end; !gone && at != end;
         at.increment(gone))
        add(at->path());
    return base::city_hash64(base::bytes_of(stamp));
}

base::Result<void> put_into_folder(const TitleSave& save, const Looks& looks, const Path& folder) {
    // A stick that was pulled, say: whatever is made now would lie in its mount point, and be lost.
    if (!base::is_folder(folder.parent_path())) return base::fail("the folder of the saves has gone");
    std::set<Path> folders;
    // What is removed goes first: where the disk ignores case, its name may also be that of a new file.
    for (const bool is_there : {false, true})
        for (const auto& [name, known] : looks) {
            const SavedEntry* const entry = save.entry_at(name);
            if (is_there != (entry != nullptr) || known == std::set{save.look_at(name)}) continue;
            const Path path = path_of(folder, name);
            const auto there = kind_of(folder, name);
            const auto put = there ? put_entry(entry, path, *there) : there.error();
            if (!put) return base::fail("{} cannot be changed: {}", base::path_to_text(path), put.error());
            folders.insert(path.parent_path());
        }
    for (const Path& changed : folders)
        if (base::is_folder(changed)) TRY(base::write_to_disk(changed));
    return {};
}

} // namespace core
