// Writes a RomFS level 3: the tables for a tree that mods changed, or a whole image for the system's built-in
// archives. Titles find files through the hash tables, so those are filled as the console's are.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/types.h"

namespace fs {

/// Nodes refer to each other by their places in the list of directories and the list of files. Directory 0 is
/// the root and its own parent.
struct RomFsDirNode {
    std::string name;
    std::vector<size_t> children;
    std::vector<size_t> files;
    size_t parent = 0;
    u32 metadata_offset = 0; ///< Set by `build_romfs_metadata`.
};

struct RomFsFileNode {
    std::string name;
    size_t parent = 0;
    u64 data_offset = 0;
    u64 data_size = 0;
    u32 metadata_offset = 0; ///< Set by `build_romfs_metadata`.
};

struct RomFsImageEntry {
    /// Begins with a slash if it lies in a nameless directory of the root.
    std::string path;
    std::vector<u8> bytes;
};

/// Every file's data begins at a multiple of this.
inline constexpr u64 romfs_data_alignment = 16;

/// Appends an empty directory to the list and to its parent, and gives its place.
size_t add_romfs_dir(std::vector<RomFsDirNode>& dirs, size_t parent, std::string name);

/// Everything before the file data; the records stand in the order of the lists.
std::vector<u8> build_romfs_metadata(std::span<RomFsDirNode> dirs, std::span<RomFsFileNode> files);

std::vector<u8> build_romfs_image(std::span<const RomFsImageEntry> entries);

/// The size of a hash table. MORVEK_ROMFS_BUCKETS overrides it, with 1 to 2^24.
u64 romfs_bucket_count(u32 entry_count);

std::vector<u8> romfs_name_utf16(std::string_view name);

/// Appends the name's length, the name and its padding.
void write_romfs_name(std::vector<u8>& record, std::string_view name);

} // namespace fs
