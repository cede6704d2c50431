// The bytes of one image file. Partitions, overlays and open files share it and borrow slices of it, on any
// thread; it lives as long as the last of them.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "base/file_map.h"
#include "fs/error.h"

namespace fs {

class RomImage {
public:
    /// Maps the file; nothing is read before it is looked at.
    static FsResult<std::shared_ptr<const RomImage>> open(const std::filesystem::path& path);

    RomImage(base::FileMap mapped_file, std::filesystem::path opened_from)
        : map(std::move(mapped_file)), file(std::move(opened_from)) {}
    /// An image that has no file, and an empty path.
    explicit RomImage(std::vector<u8> contents) : held(std::move(contents)) {}

    std::span<const u8> bytes() const { return map ? map->bytes() : held; }
    const std::filesystem::path& path() const { return file; }

private:
    std::optional<base::FileMap> map;
    std::vector<u8> held;
    std::filesystem::path file;
};

} // namespace fs
