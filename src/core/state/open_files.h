// The files that a title has open, in a form that means the same in another process: the title's images are
// named by their positions in a list that every boot makes alike.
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
};

/// In both lists the game comes first, then its update, then its add-on content.
struct OpenImages {
    struct Image {
        std::shared_ptr<const fs::RomImage> image;
        /// How the names of its files begin. The same position is another image once an update comes or goes.
        std::string_view name_prefix;
    };

    std::vector<Image> images;
    std::vector<file_source::Layered> overlays;
};

OpenImages open_images(const LoadedTitle& title);

base::Result<std::vector<SavedOpenFile>> snapshot_open_files(const FsService& service,
                                                             const OpenImages& open);

/// Nothing when the title lacks the file's image or overlay. A host file's path is still the saved one.
std::optional<OpenFile> restore_open_file(SavedOpenFile saved, const OpenImages& open);

} // namespace core
