// The files that a title has open, in a form that means the same in another process. Those of the title
// itself are found again by their names, wherever their image has them by then.
#pragma once

#include "base/result.h"
#include "core/services/fs/service.h"

namespace core {

struct LoadedTitle;

namespace saved_source {

struct ImageRange {
    u32 image = 0;
    u64 offset = 0, length = 0;
};

struct HostFile {
    std::filesystem::path path;
};

struct OwnedBytes {
    std::vector<u8> bytes;
};

struct OverlayFile {
    u32 overlay = 0, image = 0;
};

} // namespace saved_source

using SavedFileSource = std::variant<saved_source::ImageRange, saved_source::HostFile,
                                     saved_source::OwnedBytes, saved_source::OverlayFile>;

struct SavedOpenFile {
    u32 key = 0;
    std::string name;
    SavedFileSource source;
    /// Of a file in the title's images: a digest of the tables that it is found by, or the id of the add-on
    /// title that it is from. Another may have its name.
    u64 origin = 0;
};

/// Fails for a file that reads from no image of the title's.
base::Result<std::vector<SavedOpenFile>> snapshot_open_files(const FsService& service,
                                                             const LoadedTitle& title);

/// Nothing when the title has no such file any more, or another in its place. A host file's path is still the
/// saved one.
std::optional<OpenFile> restore_open_file(SavedOpenFile saved, const LoadedTitle& title);

} // namespace core
