#include "core/services/fs/host_archive.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/files.h"
#include "base/system_error.h"
#include "base/text.h"
#include "core/services/fs/archive_rules.h"
#include "core/services/fs/folder_names.h"
#include "core/services/fs/host_paths.h"
#include "core/services/fs/log.h"
#include "core/services/fs/save_keeper.h"
#include "fs/region.h"

namespace core {

namespace {

using Path = std::filesystem::path;
using base::is_folder;
using base::path_exists;
using file_source::HostFile;

ResultCode log_host_error(const Path& path, const base::Error& error) {
    host_archive_log.error("fs: host filesystem error: {}",
                           fmt::format("{}: {}", base::path_to_text(path), error));
    return fs_result::host_failure;
}

const EntryResults& results_in(ArchiveId archive) {
    return find_archive_rules(archive)->entries;
}

/// Titles are told of a full disk then too, but a save that asked for it is no less whole.
base::Error larger_than_disk() {
    return base::reason_of(std::make_error_code(std::errc::file_too_large));
}

ResultCode code_of_failure(const base::Error& error, ArchiveId archive) {
    return base::is_disk_full(error) || error == larger_than_disk() ? results_in(archive).disk_full
                                                                    : fs_result::host_failure;
}

FsOutcome<> on_host(const Path& path, const base::Result<void>& result,
                    ArchiveId archive = ArchiveId::save_data) {
    if (result) return {};
    log_host_error(path, result.error());
    return code_of_failure(result.error(), archive);
}

FsOutcome<HostPlace> find_place(const HostFolder& folder, std::string_view path) {
    return host_archive_resolve(folder.path, path, find_archive_rules(folder.archive)->ignores_case);
}

FsOutcome<Path> resolve(const HostFolder& folder, std::string_view path) {
    auto place = find_place(folder, path);
    TRY(place);
    return std::move(place->path);
}

/// Whatever makes, changes or removes an entry goes through here.
base::Result<void> apply(SaveKeeper* keeper, const Path& entry, auto change, InPlace in_place = InPlace::copy,
                         std::optional<FilePart> part = {}) {
    return keeper ? keeper->change(entry, in_place, change, part) : change();
}

base::Result<void> remove(SaveKeeper* keeper, const Path& entry) {
    const auto change = [&] { return base::remove_tree(entry); };
    return apply(keeper, entry, change, InPlace::nothing);
}

base::Result<void> make_folder(SaveKeeper* keeper, const Path& folder) {
    return apply(keeper, folder, [&] { return base::create_folders(folder); });
}

base::Result<void> move(SaveKeeper* keeper, const Path& from, const Path& to) {
    return keeper ? keeper->rename(from, to) : base::rename_file(from, to);
}

base::Result<void> write_format_file(const Path& folder, const FormatInfo& info, SaveKeeper* keeper) {
    std::vector<u8> bytes;
    for (const u32 word : {info.total_size, info.directories, info.files, u32{info.duplicate_data}})
        base::append(bytes, word);
    const Path file = format_file_path(folder);
    return apply(keeper, file, [&] { return base::write_file(file, bytes); });
}

base::Result<void> ensure_archive_dir(const HostFolder& folder) {
    const Path& path = folder.path;
    if (is_folder(path)) return {};
    TRY(make_folder(folder.keeper, path));
    if (path_exists(format_file_path(path))) return {};
    return write_format_file(path, default_format_info(path), folder.keeper);
}

/// The last of a disk is for other programs, which suffer without it.
base::Result<void> require_room(const Path& file, u64 bytes) {
    constexpr u64 most_kept_free = 256 << 20;
    // A file without a place here never opens, and Windows' library would throw.
    const Path folder = file.parent_path();
    if (folder.empty()) return {};
    std::error_code unknown;
    const auto disk = std::filesystem::space(folder, unknown);
    const u64 kept_free = std::min<u64>(most_kept_free, disk.capacity / 16);
    if (!unknown && bytes > disk.capacity) return larger_than_disk();
    if (unknown || (disk.available >= kept_free && disk.available - kept_free >= bytes)) return {};
    return base::reason_of(std::make_error_code(std::errc::no_space_on_device));
}

base::Result<void> write_with_room(const Path& file, u64 offset, std::span<const u8> bytes) {
    const u64 size = base::size_of_file(file).value_or(0);
    const u64 end = std::max(fs::saturating_add(offset, bytes.size()), size);
    // Else the file does not grow and has no hole to fill, so the disk gives nothing.
    if (end > base::size_on_disk(file)) TRY(require_room(file, std::max<u64>(end - size, bytes.size())));
    return base::write_file_at(file, offset, bytes);
}

base::Result<void> resize_with_room(const Path& file, u64 size) {
    const auto before = base::size_of_file(file);
    TRY(before);
    if (size > *before) TRY(require_room(file, size - *before));
    return base::set_file_size(file, size);
}

/// A new file or folder takes some of the disk, however empty it is.
base::Result<void> make_entry(const HostFolder& folder, const Path& target, auto make) {
    return apply(folder.keeper, target, [&]() -> base::Result<void> {
        TRY(require_room(target, 0));
        return make();
    });
}

void make_if_new_here(HostFile& file) {
    if (!std::exchange(file.is_new_here, false) || path_exists(file.path)) return;
    std::ignore = base::create_folders(file.path.parent_path());
    std::ignore = apply(file.keeper, file.path, [&] { return base::write_file(file.path, ""); });
}

/// Whether something new can be put at `target`.
FsOutcome<> prepare_place(const HostFolder& folder, const Path& target) {
    TRY(on_host(folder.path, ensure_archive_dir(folder), folder.archive));
    if (!is_folder(target.parent_path())) return results_in(folder.archive).no_such_directory;
    return {};
}

FsOutcome<> require_file(const HostFolder& folder, const Path& target) {
    if (!path_exists(target)) return results_in(folder.archive).no_such_file;
    if (is_folder(target)) return results_in(folder.archive).not_a_file;
    return {};
}

FsOutcome<> require_directory(const HostFolder& folder, const Path& target) {
    if (!path_exists(target)) return results_in(folder.archive).no_such_directory;
    if (!is_folder(target)) return results_in(folder.archive).not_a_directory;
    return {};
}

/// A link never counts as a directory, so that a title which walks a tree comes to an end.
std::optional<DirectoryEntry> describe(const Path& path) {
    std::string name = base::lossy_utf8(base::path_to_text(path.filename()));
    if (is_folder(path)) return DirectoryEntry{.name = std::move(name), .is_directory = !base::is_link(path)};
    const auto size = base::size_of_file(path);
    if (!size) return std::nullopt;
    return DirectoryEntry{.name = std::move(name), .size = *size};
}

} // namespace

std::string debug_text(const FormatInfo& info) {
    return fmt::format("FormatInfo {{ total_size: {}, directories: {}, files: {}, duplicate_data: {} }}",
                       info.total_size, info.directories, info.files, info.duplicate_data);
}

FormatInfo default_format_info(const Path& folder) {
    constexpr u32 size = 0x40000;
    const std::string name = base::ascii_upper(base::path_to_text(folder.filename()));
    if (name == "000400000077A100" || name == "000400000077A200") return {size, 4, 8, true};
    if (name == "0004000000A6C300") return {size, 64, 64, false};
    return {size, 32, 32, true};
}

std::optional<FormatInfo> read_format_info(const Path& folder) {
    if (!is_folder(folder)) return std::nullopt;
    const std::vector<u8> bytes = base::read_file(format_file_path(folder)).value_or({});
    base::ByteReader reader(bytes);
    const FormatInfo info{reader.read<u32>(), reader.read<u32>(), reader.read<u32>(), reader.read<u8>() != 0};
    return reader.ok() ? std::optional(info) : std::nullopt;
}

FsOutcome<> host_archive_format(const Path& folder, const FormatInfo& info, SaveKeeper* keeper) {
    for (const Path& entry : base::list_folder(folder).value_or({}))
        TRY(on_host(entry, remove(keeper, entry)));
    if (!is_folder(folder)) {
        const auto make = [&] { return base::create_folders(folder); };
        TRY(on_host(folder, make_entry({.path = folder, .keeper = keeper}, folder, make)));
    }
    TRY(on_host(folder, write_format_file(folder, info, keeper)));
    host_archive_log.info("fs: formatted {}", base::path_to_text(folder));
    return {};
}

FsOutcome<> host_archive_delete(const Path& folder) {
    if (!is_folder(folder)) return fs_result::no_such_archive;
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
    if (kind == base::EntryKind::file) return file;
    if (kind == base::EntryKind::folder && target != folder.path) return results.opened_directory;
    if (!create) {
        const Path parent = target.parent_path();
        return parent == folder.path || is_folder(parent) ? results.no_such_file : results.no_such_directory;
    }
    TRY(prepare_place(folder, target));
    const OwnChange change(target);
    const auto make = [&] { return base::write_file(file.path, ""); };
    TRY(on_host(target, make_entry(folder, target, make), folder.archive));
    return file;
}

FsOutcome<> host_archive_create_file(const HostFolder& folder, std::string_view path, u64 size) {
    const auto target = resolve(folder, path);
    TRY(target);
    if (path_exists(*target)) return results_in(folder.archive).file_exists;
    TRY(prepare_place(folder, *target));
    const OwnChange change(*target);
    const auto make = [&]() -> base::Result<void> {
        TRY(require_room(*target, size));
        return base::set_file_size(*target, size);
    };
    return on_host(*target, apply(folder.keeper, *target, make), folder.archive);
}

FsOutcome<> host_archive_delete_file(const HostFolder& folder, std::string_view path) {
    const auto target = resolve(folder, path);
    TRY(target);
    TRY(require_file(folder, *target));
    const OwnChange change(*target);
    return on_host(*target, remove(folder.keeper, *target));
}

FsOutcome<> host_archive_rename_file(const HostFolder& folder, std::string_view from, std::string_view to) {
    const auto source = resolve(folder, from);
    const auto target = resolve(folder, to);
    if (!source || !target) return fs_result::invalid_path;
    TRY(require_file(folder, *source));
    if (path_exists(*target)) return results_in(folder.archive).file_exists;
    TRY(prepare_place(folder, *target));
    const OwnChange leaving(*source), coming(*target);
    return on_host(*target, move(folder.keeper, *source, *target));
}

FsOutcome<std::vector<DirectoryEntry>> host_archive_open_dir(const HostFolder& folder,
                                                             std::string_view path) {
    const auto target = resolve(folder, path);
    TRY(target);
    std::vector<DirectoryEntry> entries;
    if (*target == folder.path && !is_folder(*target)) return entries;
    TRY(require_directory(folder, *target));

    const auto children = base::list_folder(*target);
    if (!children) return log_host_error(*target, children.error());
    for (const Path& child : *children)
        if (auto entry = describe(child)) entries.push_back(std::move(*entry));
    std::ranges::stable_sort(entries, {}, &DirectoryEntry::name);
    return entries;
}

FsOutcome<> host_archive_create_dir(const HostFolder& folder, std::string_view path) {
    const EntryResults& results = results_in(folder.archive);
    const auto target = resolve(folder, path);
    TRY(target);
    if (*target == folder.path) TRY(on_host(*target, ensure_archive_dir(folder), folder.archive));
    if (*target == folder.path || path_exists(*target)) return results.directory_exists;
    TRY(prepare_place(folder, *target));
    const OwnChange change(*target);
    const auto make = [&] { return base::create_folders(*target); };
    return on_host(*target, make_entry(folder, *target, make), folder.archive);
}

FsOutcome<> host_archive_delete_dir(const HostFolder& folder, std::string_view path, bool recursive) {
    const EntryResults& results = results_in(folder.archive);
    const auto target = resolve(folder, path);
    TRY(target);
    if (*target == folder.path) return results.not_a_directory;
    TRY(require_directory(folder, *target));
    if (!recursive) {
        const auto children = base::list_folder(*target);
        if (!children) return log_host_error(*target, children.error());
        if (!children->empty()) return results.directory_not_empty;
    }
    const OwnChange change(*target);
    return on_host(*target, remove(folder.keeper, *target));
}

FsOutcome<> host_archive_rename_dir(const HostFolder& folder, std::string_view from, std::string_view to) {
    const EntryResults& results = results_in(folder.archive);
    const auto source = resolve(folder, from);
    const auto target = resolve(folder, to);
    if (!source || !target) return fs_result::invalid_path;
    TRY(require_directory(folder, *source));
    if (path_exists(*target)) return results.directory_exists;
    if (!is_folder(target->parent_path())) return results.no_place_to_move_to;
    const OwnChange leaving(*source), coming(*target);
    return on_host(*target, move(folder.keeper, *source, *target));
}

size_t host_file_read_at(const HostFile& file, u64 offset, std::span<u8> destination) {
    const auto opened = base::open_file(file.path, "rb");
    if (!opened || destination.empty() || !base::seek_file(opened->get(), offset)) return 0;
    return std::fread(destination.data(), 1, destination.size(), opened->get());
}

FsOutcome<> host_file_write_at(HostFile& file, u64 offset, std::span<const u8> bytes) {
    make_if_new_here(file);
    const auto write = [&] { return write_with_room(file.path, offset, bytes); };
    const auto written = apply(file.keeper, file.path, write, InPlace::copy, FilePart{offset, bytes.size()});
    if (written) return {};
    host_archive_log.error("fs: writing {} failed: {}", base::path_to_text(file.path), written.error());
    return code_of_failure(written.error(), file.archive);
}

FsOutcome<> host_file_set_size(HostFile& file, u64 size) {
    make_if_new_here(file);
    const auto resize = [&] { return resize_with_room(file.path, size); };
    const u64 kept = std::min(size, base::size_of_file(file.path).value_or(0));
    return on_host(file.path,
                   apply(file.keeper, file.path, resize, InPlace::copy, FilePart{kept, size - kept}),
                   file.archive);
}

std::optional<std::string> host_file_trouble(const HostFile& file, u64 size) {
    const std::string name = base::lossy_utf8(base::path_to_text(file.path));
    if (!path_exists(file.path))
        return fmt::format("The game can't save: {} was moved or deleted meanwhile. Put it back.", name);
    if (!require_room(file.path, size))
        return fmt::format("The game can't save: the disk with {} has too little room.", name);
    return std::nullopt;
}

} // namespace core
