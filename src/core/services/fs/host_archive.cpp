/*
 * Carries out a title's file and directory requests in a host folder and turns each outcome into a
 * result code, mostly one from the rules of the archive. A request first resolves its path to a
 * place below the folder, then checks what is there, and the order of these checks decides which
 * code the title gets. Only then does it change the entry through host_entry, while an OwnChange
 * for it exists. An open file is just a path with its archive and keeper, so reads and writes look
 * the file up anew.
 */
#include "core/services/fs/host_archive.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/files.h"
#include "base/text.h"
#include "core/saves/disk_room.h"
#include "core/services/fs/archive_rules.h"
#include "core/services/fs/folder_names.h"
#include "core/services/fs/host_entries.h"
#include "core/services/fs/host_paths.h"
#include "core/services/fs/log.h"

namespace core {

namespace {

using Path = std::filesystem::path;
using file_source::HostFile;

// Gives the general failure code back, so that a caller can log and return in one statement.
ResultCode log_host_error(const Path& path, const base::Error& error) {
    host_archive_log.error("fs: host filesystem error: {}",
                           fmt::format("{}: {}", base::path_to_text(path), error));
    return fs_result::host_failure;
}

// Needs an archive that has rules, since the result of the lookup is used at once.
const EntryResults& results_in(ArchiveId archive) {
    return find_archive_rules(archive)->entries;
}

// Lack of room is the one error that the archive's rules have a code for here; any other becomes
// host_failure.
ResultCode code_of_failure(const base::Error& error, ArchiveId archive) {
    return is_want_of_room(error) ? results_in(archive).disk_full : fs_result::host_failure;
}

// A caller that leaves out `archive` gets the code of save data for a full disk. For other errors
// the archive makes no difference.
FsOutcome<> on_host(const Path& path, const base::Result<void>& result,
                    ArchiveId archive = ArchiveId::save_data) {
    if (result) return {};
    log_host_error(path, result.error());
    return code_of_failure(result.error(), archive);
}

FsOutcome<HostPlace> find_place(const HostFolder& folder, std::string_view path) {
    return host_archive_resolve(folder.path, path, find_archive_rules(folder.archive)->ignores_case,
                                folder.keeper);
}

// Drops the kind of entry that find_place learned. Callers ask for it again with `exists`,
// `require_file` and the like.
FsOutcome<Path> resolve(const HostFolder& folder, std::string_view path) {
    auto place = find_place(folder, path);
    TRY(place);
    return std::move(place->path);
}

bool exists(const HostFolder& folder, const Path& entry) {
    return host_entry::exists(folder.keeper, entry);
}

bool is_folder(const HostFolder& folder, const Path& entry) {
    return host_entry::is_folder(folder.keeper, entry);
}

// The flag takes a whole word, so the file has 16 bytes. read_format_info looks only at the first
// byte of that last word.
base::Result<void> write_format_file(const HostFolder& folder, const FormatInfo& info) {
    std::vector<u8> bytes;
    for (const u32 word : {info.total_size, info.directories, info.files, u32{info.duplicate_data}})
        base::append(bytes, word);
    const Path file = format_file_path(folder.path);
    TRY(host_entry::make_file(folder.keeper, file, bytes.size()));
    return host_entry::write_at(folder.keeper, file, 0, bytes);
}

base::Result<void> ensure_archive_dir(const HostFolder& folder) {
    if (is_folder(folder, folder.path)) return {};
    TRY(host_entry::make_folder(folder.keeper, folder.path));
    // A format file can be there although the folder was not. It is kept, so that the defaults do
    // not replace what the title chose.
    if (exists(folder, format_file_path(folder.path))) return {};
    return write_format_file(folder, default_format_info(folder.path));
}

// The flag is cleared by the first call, whatever comes of it, so a file that vanishes later is
// not made again and the next write to it fails. Errors are ignored here because the write or
// resize that follows meets the same trouble and reports it.
void make_if_new_here(HostFile& file) {
    if (!std::exchange(file.is_new_here, false) || host_entry::exists(file.keeper, file.path)) return;
    const Path folder = file.path.parent_path();
    if (!host_entry::is_folder(file.keeper, folder))
        std::ignore = host_entry::make_folder(file.keeper, folder);
    std::ignore = host_entry::make_file(file.keeper, file.path, 0);
}

/// Whether something new can be put at `target`.
FsOutcome<> prepare_place(const HostFolder& folder, const Path& target) {
    // Comes first because the parent may be the archive's own folder, which is made only now. A
    // missing folder further down is not made but reported.
    TRY(on_host(folder.path, ensure_archive_dir(folder), folder.archive));
    if (!is_folder(folder, target.parent_path())) return results_in(folder.archive).no_such_directory;
    return {};
}

// The order matters: a missing entry is no folder either, and must give no_such_file.
FsOutcome<> require_file(const HostFolder& folder, const Path& target) {
    if (!exists(folder, target)) return results_in(folder.archive).no_such_file;
    if (is_folder(folder, target)) return results_in(folder.archive).not_a_file;
    return {};
}

FsOutcome<> require_directory(const HostFolder& folder, const Path& target) {
    if (!exists(folder, target)) return results_in(folder.archive).no_such_directory;
    if (!is_folder(folder, target)) return results_in(folder.archive).not_a_directory;
    return {};
}

/// What the title is told of the folder. A link never counts as a directory, so that a title which walks a
/// tree comes to an end.
FsOutcome<std::vector<DirectoryEntry>> list(const HostFolder& folder, const Path& target) {
    const auto found = host_entry::list(folder.keeper, target);
    if (!found) return log_host_error(target, found.error());
    std::vector<DirectoryEntry> entries;
    for (const FolderEntry& entry : *found)
        entries.push_back({base::lossy_utf8(entry.name), entry.is_folder, entry.size});
    // Sorted again because the conversion above may have changed names. Entries whose names became
    // equal keep the order they had.
    std::ranges::stable_sort(entries, {}, &DirectoryEntry::name);
    return entries;
}

} // namespace

std::string debug_text(const FormatInfo& info) {
    return fmt::format("FormatInfo {{ total_size: {}, directories: {}, files: {}, duplicate_data: {} }}",
                       info.total_size, info.directories, info.files, info.duplicate_data);
}

FormatInfo default_format_info(const Path& folder) {
    constexpr u32 size = 0x40000;
    // Compared in upper case, so a folder named 0004000000a6c300 matches as well.
    const std::string name = base::ascii_upper(base::path_to_text(folder.filename()));
    if (name == "000400000077A100" || name == "000400000077A200") return {size, 4, 8, true};
    if (name == "0004000000A6C300") return {size, 64, 64, false};
    return {size, 32, 32, true};
}

std::optional<FormatInfo> read_format_info(const HostFolder& folder) {
    if (!is_folder(folder, folder.path)) return std::nullopt;
    std::vector<u8> bytes(4 * sizeof(u32));
    // Cut to what was really read, so that a short file makes the reader fail instead of giving
    // zeros. The reads below need 13 bytes: three words and one byte.
    bytes.resize(host_entry::read_at(folder.keeper, format_file_path(folder.path), 0, bytes));
    base::ByteReader reader(bytes);
    // The braces matter: they make the reads happen from left to right, which the arguments of an
    // ordinary call would not promise.
    const FormatInfo info{reader.read<u32>(), reader.read<u32>(), reader.read<u32>(), reader.read<u8>() != 0};
    return reader.ok() ? std::optional(info) : std::nullopt;
}

FsOutcome<> host_archive_format(const HostFolder& folder, const FormatInfo& info) {
    const bool is_there = is_folder(folder, folder.path);
    // Both functions have the same parameters, so either fits. An error while emptying or making
    // the folder returns before the new numbers are written.
    const auto make = is_there ? host_entry::empty_folder : host_entry::make_folder;
    TRY(on_host(folder.path, make(folder.keeper, folder.path)));
    TRY(on_host(folder.path, write_format_file(folder, info)));
    host_archive_log.info("fs: formatted {}", base::path_to_text(folder.path));
    return {};
}

// Takes a bare path and has no keeper, so it works on the host's disk directly. If only the format
// file cannot be removed, the archive still counts as deleted.
FsOutcome<> host_archive_delete(const Path& folder) {
    if (!base::is_folder(folder)) return fs_result::no_such_archive;
    TRY(on_host(folder, base::remove_tree(folder)));
    std::ignore = base::remove_tree(format_file_path(folder));
    return {};
}

FsOutcome<HostFile> host_archive_open_file(const HostFolder& folder, std::string_view path, bool create) {
    const EntryResults& results = results_in(folder.archive);
    const auto place = find_place(folder, path);
    TRY(place);
    const auto& [target, kind] = *place;
    const HostFile file{.path = target, .archive = folder.archive, .keeper = folder.keeper};
    // The kind came with the place, so a file that exists is opened without another look at the
    // disk.
    if (kind == base::EntryKind::file) return file;
    if (kind == base::EntryKind::folder && target != folder.path) return results.opened_directory;
    if (!create) {
        // The archive's folder may not have been made yet, so a parent that is this folder counts
        // as present. In a new archive "/a" gives no_such_file, but "/b/a" gives
        // no_such_directory.
        const Path parent = target.parent_path();
        return parent == folder.path || is_folder(folder, parent) ? results.no_such_file
                                                                  : results.no_such_directory;
    }
    TRY(prepare_place(folder, target));
    const OwnChange change(target);
    TRY(on_host(target, host_entry::make_file(folder.keeper, target, 0), folder.archive));
    return file;
}

FsOutcome<> host_archive_create_file(const HostFolder& folder, std::string_view path, u64 size) {
    const auto target = resolve(folder, path);
    TRY(target);
    // An entry of any kind is in the way, so a folder of this name gives file_exists too.
    if (exists(folder, *target)) return results_in(folder.archive).file_exists;
    TRY(prepare_place(folder, *target));
    // Destroyed only after the return value has been computed, so it exists during the whole
    // change. The archive's folder, if prepare_place had to make it, comes before.
    const OwnChange change(*target);
    return on_host(*target, host_entry::make_file(folder.keeper, *target, size), folder.archive);
}

FsOutcome<> host_archive_delete_file(const HostFolder& folder, std::string_view path) {
    const auto target = resolve(folder, path);
    TRY(target);
    // Must come before the removal, since host_entry::remove would take a folder with all its
    // contents.
    TRY(require_file(folder, *target));
    const OwnChange change(*target);
    return on_host(*target, host_entry::remove(folder.keeper, *target));
}

FsOutcome<> host_archive_rename_file(const HostFolder& folder, std::string_view from, std::string_view to) {
    const auto source = resolve(folder, from);
    const auto target = resolve(folder, to);
    if (!source || !target) return fs_result::invalid_path;
    TRY(require_file(folder, *source));
    // Nothing is overwritten by a rename. Where case is ignored, renaming "a" to "A" finds the
    // same file as its target and is refused as well.
    if (exists(folder, *target)) return results_in(folder.archive).file_exists;
    TRY(prepare_place(folder, *target));
    // A move changes two entries, perhaps in two folders, so each has its own.
    const OwnChange leaving(*source), coming(*target);
    return on_host(*target, host_entry::rename(folder.keeper, *source, *target));
}

FsOutcome<std::vector<DirectoryEntry>> host_archive_open_dir(const HostFolder& folder,
                                                             std::string_view path) {
    const auto target = resolve(folder, path);
    TRY(target);
    // The archive's folder is made only when something is put in it. Until then its root is an
    // empty directory and not an error.
    if (*target == folder.path && !is_folder(folder, *target)) return std::vector<DirectoryEntry>();
    TRY(require_directory(folder, *target));
    return list(folder, *target);
}

FsOutcome<> host_archive_create_dir(const HostFolder& folder, std::string_view path) {
    const EntryResults& results = results_in(folder.archive);
    const auto target = resolve(folder, path);
    TRY(target);
    // Asking for the root makes the archive's folder if need be, and still gives directory_exists,
    // as for a root that was there before.
    if (*target == folder.path) TRY(on_host(*target, ensure_archive_dir(folder), folder.archive));
    if (*target == folder.path || exists(folder, *target)) return results.directory_exists;
    TRY(prepare_place(folder, *target));
    const OwnChange change(*target);
    return on_host(*target, host_entry::make_folder(folder.keeper, *target), folder.archive);
}

FsOutcome<> host_archive_delete_dir(const HostFolder& folder, std::string_view path, bool recursive) {
    const EntryResults& results = results_in(folder.archive);
    const auto target = resolve(folder, path);
    TRY(target);
    // The archive's own folder cannot be deleted this way. This check comes first, so the answer
    // is the same whether the folder has been made or not.
    if (*target == folder.path) return results.not_a_directory;
    TRY(require_directory(folder, *target));
    // host_entry::remove takes the whole tree in either case, so this check alone keeps the
    // contents when the title did not ask to lose them.
    if (!recursive) {
        const auto children = list(folder, *target);
        TRY(children);
        if (!children->empty()) return results.directory_not_empty;
    }
    const OwnChange change(*target);
    return on_host(*target, host_entry::remove(folder.keeper, *target));
}

FsOutcome<> host_archive_rename_dir(const HostFolder& folder, std::string_view from, std::string_view to) {
    const EntryResults& results = results_in(folder.archive);
    const auto source = resolve(folder, from);
    const auto target = resolve(folder, to);
    if (!source || !target) return fs_result::invalid_path;
    TRY(require_directory(folder, *source));
    if (exists(folder, *target)) return results.directory_exists;
    // The source is there, so the archive's folder is too and need not be made as in
    // prepare_place. A missing parent has its own code here.
    if (!is_folder(folder, target->parent_path())) return results.no_place_to_move_to;
    const OwnChange leaving(*source), coming(*target);
    return on_host(*target, host_entry::rename(folder.keeper, *source, *target));
}

u64 host_file_size(const HostFile& file) {
    return host_entry::size_of(file.keeper, file.path);
}

size_t host_file_read_at(const HostFile& file, u64 offset, std::span<u8> destination) {
    return host_entry::read_at(file.keeper, file.path, offset, destination);
}

FsOutcome<> host_file_write_at(HostFile& file, u64 offset, std::span<const u8> bytes) {
    // Must come first, since writing does not make a missing file.
    make_if_new_here(file);
    const auto written = host_entry::write_at(file.keeper, file.path, offset, bytes);
    if (written) return {};
    host_archive_log.error("fs: writing {} failed: {}", base::path_to_text(file.path), written.error());
    return code_of_failure(written.error(), file.archive);
}

FsOutcome<> host_file_set_size(HostFile& file, u64 size) {
    make_if_new_here(file);
    return on_host(file.path, host_entry::set_size(file.keeper, file.path, size), file.archive);
}

// Looks at how things are now, not at the error itself, so it gives nothing when the file is there
// and the disk has room. A missing file is named first.
std::optional<std::string> host_file_trouble(const HostFile& file, u64 size) {
    const std::string name = base::lossy_utf8(base::path_to_text(file.path));
    if (!host_entry::exists(file.keeper, file.path))
        return fmt::format("The game can't save: {} was moved or deleted meanwhile. Put it back.", name);
    const TitleSave* const save = file.keeper ? file.keeper->save() : nullptr;
    const bool save_lacks_room = save && !save->missing.empty();
    // When the save has something in `missing`, the disk is not asked. Otherwise it must have room
    // for all `size` bytes.
    if (save_lacks_room || !require_room(file.path.parent_path(), size))
        return fmt::format("The game can't save: the disk with {} has too little room.", name);
    return std::nullopt;
}

} // namespace core
