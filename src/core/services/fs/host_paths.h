// Where archives lie in the user folder, and the only two ways in which outside text becomes a host path: a
// title's path, and one out of a saved state. Neither can lead out of the folder that it is put below, not
// even through a link.
#pragma once

#include <filesystem>
#include <optional>
#include <string_view>

#include "base/files.h"
#include "core/host_name.h"
#include "core/services/fs/results.h"
#include "core/services/fs/service.h"

namespace core {

/// No host takes a longer path. The limit also bounds the work that one path can cause.
inline constexpr u32 max_path_length = 0x8000;

std::filesystem::path savedata_dir(const std::filesystem::path& user_dir, u64 program_id);
std::filesystem::path extdata_dir(const std::filesystem::path& user_dir, u64 id, bool shared);
std::filesystem::path system_save_dir(const std::filesystem::path& user_dir, u64 id);
std::filesystem::path sd_card_dir(const std::filesystem::path& user_dir);

/// The file that tells how an archive was formatted. It lies beside the archive's folder, where the title
/// cannot reach it.
std::filesystem::path format_file_path(const std::filesystem::path& folder);

/// Where a title's path leads, and what is there. Links are followed, so `kind` is never `link`.
struct HostPlace {
    std::filesystem::path path;
    base::EntryKind kind{};
};

/// Finds the place of a title's `path` below `folder`. Both kinds of slash separate names, and the empty path
/// is the folder itself. With `ignores_case`, a name that is missing stands for an entry that differs from it
/// only in the case of ASCII letters.
FsOutcome<HostPlace> host_archive_resolve(const std::filesystem::path& folder, std::string_view path,
                                          bool ignores_case = false, const SaveKeeper* keeper = nullptr);

/// A place in one of the archives that the running title could have opened.
struct ArchivePlace {
    ArchiveId archive{};
    std::filesystem::path path;
    /// False if `path` is the archive's own folder.
    bool is_inside = false;
};

/// Finds the place below `user_dir` for a path out of a saved state, which may come from another computer and
/// another system. The save data of any title becomes that of the running one. Nothing for a path that is not
/// in an archive's folder.
std::optional<ArchivePlace> rebase_host_path(const std::filesystem::path& saved,
                                             const std::filesystem::path& user_dir, u64 program_id);

} // namespace core
