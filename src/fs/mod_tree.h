// What a mod's folders "romfs" and "romfs_ext" make of a game's file tree: which files there are, and where
// each one's contents come from. `LayeredRomFs` lays the result out.
#pragma once

#include <filesystem>
#include <variant>
#include <vector>

#include "fs/error.h"
#include "fs/rom_image.h"
#include "fs/romfs.h"
#include "fs/romfs_build.h"

namespace fs {

struct ModCounts {
    u64 replaced = 0;
    u64 added = 0;
    u64 patched = 0;
    u64 removed = 0;

    bool operator==(const ModCounts&) const = default;
};

struct RomFsImageSlice {
    u64 offset = 0; ///< In the image.
};
struct RomFsHostFile {
    std::filesystem::path path;
};
struct RomFsOwnedBytes {
    std::vector<u8> bytes;
};
using RomFsSource = std::variant<RomFsImageSlice, RomFsHostFile, RomFsOwnedBytes>;

struct ModTree {
    struct File {
        RomFsFileNode node; ///< Its data offset holds only while the contents are the game's.
        RomFsSource source;
    };

    std::vector<RomFsDirNode> dirs;
    std::vector<File> files; ///< Also removed ones, which no directory lists.
    u64 game_data_size = 0;  ///< Up to the last byte of the game's last file.
    ModCounts counts;
};

/// Whether an entry of a mod is a link to somewhere else, which is logged: a stranger's mod could show the
/// game any file of the player's.
bool leads_out(const std::filesystem::path& entry, const std::filesystem::path& mod_folder);

/// Whether this is the name of a system file, such as ".DS_Store" or "Thumbs.db". Operating systems and
/// archivers leave them in the folders that they show or pack. They are no part of a mod.
bool is_system_file(std::string_view name);

/// Replacements are made first. Then a file's .bps, .ips and .stub are applied, in this order. Names match
/// exactly if they can, else ignoring ASCII case.
FsResult<ModTree> build_mod_tree(const RomFsView& view, const RomImage& image,
                                 const std::filesystem::path& mod_folder);

} // namespace fs
