// An archive that is a folder of the host, in which the title's `path` names something. Nothing is remembered
// between two calls, so other programs may change the folder at any time. The folder is made when the first
// thing is made in it.
#pragma once

#include <filesystem>
#include <optional>
#include <string_view>
#include <vector>

#include "core/services/fs/results.h"
#include "core/services/fs/service.h"

namespace core {

struct HostFolder {
    std::filesystem::path path;
    /// The archive whose rules hold in the folder.
    ArchiveId archive = ArchiveId::save_data;
    /// Has the entries of the running title's save, and sees whatever changes. May be null.
    SaveKeeper* keeper = nullptr;
};

/// What the title formatted an archive with. The title can ask for that again; no limit is enforced.
struct FormatInfo {
    u32 total_size = 0;
    u32 directories = 0;
    u32 files = 0;
    bool duplicate_data = false;

    bool operator==(const FormatInfo&) const = default;
};

std::string debug_text(const FormatInfo& info);

/// What to answer for an archive that nobody formatted here. It depends on the folder's name.
FormatInfo default_format_info(const std::filesystem::path& folder);
std::optional<FormatInfo> read_format_info(const HostFolder& folder);

/// Leaves the folder empty.
FsOutcome<> host_archive_format(const HostFolder& folder, const FormatInfo& info);
FsOutcome<> host_archive_delete(const std::filesystem::path& folder);

FsOutcome<file_source::HostFile> host_archive_open_file(const HostFolder& folder, std::string_view path,
                                                        bool create);
FsOutcome<> host_archive_create_file(const HostFolder& folder, std::string_view path, u64 size);
FsOutcome<> host_archive_delete_file(const HostFolder& folder, std::string_view path);
FsOutcome<> host_archive_rename_file(const HostFolder& folder, std::string_view from, std::string_view to);

FsOutcome<std::vector<DirectoryEntry>> host_archive_open_dir(const HostFolder& folder, std::string_view path);
FsOutcome<> host_archive_create_dir(const HostFolder& folder, std::string_view path);
FsOutcome<> host_archive_delete_dir(const HostFolder& folder, std::string_view path, bool recursive);
FsOutcome<> host_archive_rename_dir(const HostFolder& folder, std::string_view from, std::string_view to);

u64 host_file_size(const file_source::HostFile& file);
/// Never fails, but may read fewer bytes.
size_t host_file_read_at(const file_source::HostFile& file, u64 offset, std::span<u8> destination);
/// These two fail for a file that has gone: a new one would hold zeros, and little of what was saved.
FsOutcome<> host_file_write_at(file_source::HostFile& file, u64 offset, std::span<const u8> bytes);
FsOutcome<> host_file_set_size(file_source::HostFile& file, u64 size);
/// After such a failure with `size` bytes, what the player should know.
std::optional<std::string> host_file_trouble(const file_source::HostFile& file, u64 size);

} // namespace core
