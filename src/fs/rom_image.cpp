/*
 * Maps an image file and hands it out behind a shared pointer, or passes on the mapping's error.
 */
#include "fs/rom_image.h"

namespace fs {

FsResult<std::shared_ptr<const RomImage>> RomImage::open(const std::filesystem::path& path) {
    auto map = base::FileMap::open(path);
    if (!map) return FsError{fs_error::Io{map.error()}};
    return std::make_shared<const RomImage>(std::move(*map), path);
}

} // namespace fs
