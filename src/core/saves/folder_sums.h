// Checksums of what a save's folder holds, which tell after an interrupted run whether it is still the same.
// Files are summed page by page, so that the sums can follow a layer that changes little.
#pragma once

#include <filesystem>

#include "core/saves/save_layer.h"

namespace core {

/// Folders have no pages.
struct FileSums {
    u64 size = 0;
    std::vector<u64> pages;
    /// 0 for those that were not read from the file.
    u64 last_write = 0;
};

using FolderSums = std::map<std::string, FileSums, NameOrder>;

/// Of the whole folder, but for what `except` changes. Files that were not written to since `known` are not
/// read again.
FolderSums read_sums(const std::filesystem::path& save, const SaveLayer& except = {},
                     const FolderSums& known = {});

/// What they will be once the folder has the layer.
void add_layer(FolderSums& sums, const SaveLayer& layer);

u64 digest_of(const FolderSums& sums);

} // namespace core
