// Reads a partition's read-only file tree (RomFS). The tree is the "level 3" behind an IVFC header; its
// hashes are never checked. A damaged tree gives shorter lists, so that what can be read still shows.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "fs/error.h"

namespace fs {

/// Stands for "no record" where a record's offset is expected.
inline constexpr u32 romfs_none = 0xFFFFFFFF;

/// The bytes of a record before its name, which is UTF-16 and padded to a multiple of 4.
inline constexpr u32 romfs_dir_record_size = 0x18;
inline constexpr u32 romfs_file_record_size = 0x20;

/// The header of level 3 as it is stored. Offsets count from its start.
struct RomFsHeader {
    struct Table {
        u32 offset = 0;
        u32 size = 0;
    };

    u32 size = sizeof(RomFsHeader);
    Table dir_buckets;
    Table dirs;
    Table file_buckets;
    Table files;
    u32 data_offset = 0;
};
static_assert(sizeof(RomFsHeader) == 0x28);

/// The tree without the files' contents, which stay in the image.
struct RomFsView {
    RomFsHeader header;
    std::vector<u8> dir_table;
    std::vector<u8> file_table;
    u64 level3_offset = 0; ///< In the image.

    /// The place in the image that a file's `data_offset` counts from.
    u64 data_start() const { return level3_offset + header.data_offset; }
};

/// Records are known by their offsets in their table; the root directory's is 0.
struct RomFsDirEntry {
    u32 offset = 0;
    std::string name;
    u32 parent = 0;
    u32 next_sibling = romfs_none;
    u32 first_child = romfs_none;
    u32 first_file = romfs_none;
};

struct RomFsFileEntry {
    u32 offset = 0;
    std::string name;
    u32 parent = 0;
    u32 next_sibling = romfs_none;
    u64 data_offset = 0;
    u64 data_size = 0;
};

/// Finds level 3 behind the IVFC header at `romfs_offset`.
FsResult<RomFsView> locate_romfs(std::span<const u8> image, u64 romfs_offset);
FsResult<RomFsView> parse_romfs_level3(std::span<const u8> image, u64 level3_offset);

FsResult<RomFsDirEntry> romfs_root_dir(const RomFsView& view);

/// What is in one directory, in the order in which it is chained. To descend through the tree, use a
/// `RomFsWalk`.
std::vector<RomFsFileEntry> romfs_dir_files(const RomFsView& view, const RomFsDirEntry& directory);
std::vector<RomFsDirEntry> romfs_dir_subdirs(const RomFsView& view, const RomFsDirEntry& directory);

/// Lists directories like the two functions above, but hands out no record twice and never the root. A walk
/// over a damaged tree whose links form rings thus ends, in time and memory proportional to the tables.
class RomFsWalk {
public:
    explicit RomFsWalk(const RomFsView& view);

    std::vector<RomFsFileEntry> files(const RomFsDirEntry& directory);
    std::vector<RomFsDirEntry> subdirs(const RomFsDirEntry& directory);

private:
    struct Table {
        std::span<const u8> records;
        u32 record_size;
        std::unordered_set<u32> seen;
        u64 bytes_taken = 0;

        /// A record with its name; empty when it is damaged or was taken before.
        std::span<const u8> take(u32 offset);
    };

    Table dir_table;
    Table file_table;
};

/// Ignores ASCII case and empty components. A nameless directory in the root stands for the root.
FsResult<RomFsFileEntry> romfs_find_file(const RomFsView& view, std::string_view path);

/// Nothing when the file does not lie wholly inside `image`.
std::optional<std::span<const u8>> romfs_file_bytes(const RomFsView& view, std::span<const u8> image,
                                                    const RomFsFileEntry& file);

/// UTF-16LE to text. An odd last byte is ignored, and an unpaired surrogate becomes U+FFFD.
std::string decode_utf16_name(std::span<const u8> bytes);

} // namespace fs
