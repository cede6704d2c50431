// What is particular to each archive: where it lies, whether it minds upper and lower case, and what a title
// is told when something is not as it expects. Titles know each archive's codes, and act on them.
#pragma once

#include <filesystem>
#include <span>

#include "core/services/fs/results.h"
#include "core/services/fs/service.h"

namespace core {

/// The answers of the operations on files and directories.
struct EntryResults {
    ResultCode no_such_file;
    ResultCode no_such_directory;
    ResultCode file_exists;
    ResultCode directory_exists;
    ResultCode directory_not_empty;
    /// When a directory is opened as a file.
    ResultCode opened_directory;
    /// When another command for files is used on a directory, or the other way round.
    ResultCode not_a_file;
    ResultCode not_a_directory;
    /// When a directory is moved into one that does not exist.
    ResultCode no_place_to_move_to;
    ResultCode disk_full;
};

struct ArchiveRules {
    using FolderOf = std::filesystem::path(const std::filesystem::path& user_dir, u64 program_id,
                                           std::span<const u8> archive_path);

    ArchiveId id{};
    /// Null for an archive that is read from the images of titles; only a folder of the host can be written.
    FolderOf* folder = nullptr;
    bool made_by_opening = false;
    /// If opening does not make the archive: what a title is told that opens it too early.
    ResultCode not_made{};
    bool ignores_case = false;
    EntryResults entries{};
};

/// Null for an archive that is not here, such as the console's own storage or another title's save.
const ArchiveRules* find_archive_rules(ArchiveId id);

} // namespace core
