// The files that a title has open, in a form that means the same in another process. Files in the title's
// images are found again by their names, wherever they lie in the image by then.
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
    /// Tells a file in the title's images from others with the same name: a digest of the file tables that it
    /// was found by, or the id of its add-on title. 0 for other files.
    u64 origin = 0;
};

/// Fails for a file that reads from no image of the title's.
base::Result<std::vector<SavedOpenFile>> snapshot_open_files(const FsService& service,
                                                             const LoadedTitle& title);

/// Gives nothing if the title lacks the file, or has another in its place. The path of a host file stays as
/// it was saved, and is still to be moved to this computer.
std::optional<OpenFile> restore_open_file(SavedOpenFile saved, const LoadedTitle& title);

} // namespace core
