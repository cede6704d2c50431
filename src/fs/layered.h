// A RomFS with a mod laid over it: a new level 3 whose tables are in memory and whose file data comes from
// the game's image, from the mod's files or from patched copies. It never changes once built, so any thread
// may read it.
//
// In a mod's folder, "romfs" holds files that replace or join the game's, and "romfs_ext" holds NAME.ips and
// NAME.bps, which patch the file NAME, and NAME.stub, which removes it.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <span>
#include <variant>
#include <vector>

#include "fs/error.h"
#include "fs/mod_tree.h"
#include "fs/rom_image.h"
#include "fs/romfs.h"

namespace fs {

struct RomFsExtent {
    RomFsSource source;
    u64 offset = 0; ///< In the new level 3.
    u64 length = 0;
};

struct LayeredRomFs {
    std::vector<u8> metadata;         ///< Everything before the file data: `parse_romfs_level3` reads it.
    std::vector<RomFsExtent> extents; ///< By offset. What lies between them reads as zeros.
    u64 size = 0;
    ModCounts counts;

    /// Null when the folder changes nothing. A mod file that does not apply is logged and skipped; if a
    /// folder or patch cannot be read, the whole build fails.
    static FsResult<std::shared_ptr<const LayeredRomFs>> build(const RomFsView& view, const RomImage& image,
                                                               const std::filesystem::path& mod_folder);

    /// Fills `buffer` as far as `size` allows and gives the count. A mod's files are read only now; one that
    /// has gone reads as zeros, with a warning.
    size_t read_at(const RomImage& image, u64 offset, std::span<u8> buffer) const;

    /// The bytes of the replaced, added or patched file that lies exactly at this place; nothing for the
    /// game's own data.
    std::optional<std::vector<u8>> file_bytes(u64 offset, u64 length) const;
};

} // namespace fs
