// The fixed headers of a cartridge (NCSD), of a partition (NCCH) and of a partition's few executable files
// (ExeFS). Offsets and sizes are in bytes here, although the image counts in units of 0x200.
#pragma once

#include <array>
#include <span>
#include <string>
#include <vector>

#include "fs/error.h"

namespace fs {

struct NcsdPartition {
    u64 offset = 0;
    u64 size = 0;
    u8 flag_a = 0;
    u8 flag_b = 0;
};

struct NcsdHeader {
    /// The game, its manual, the program that it lends by Download Play, and from the seventh on system
    /// updates.
    std::array<NcsdPartition, 8> partitions;
    u64 image_size = 0;
    u64 media_id = 0;
};

/// A part of a partition, counted from the partition's start.
struct NcchArea {
    u64 offset = 0;
    u64 size = 0;
    u64 hashed_size = 0; ///< Only the ExeFS and the RomFS have one.
};

struct NcchHeader {
    std::string maker_code;
    u16 version = 0;
    u64 content_size = 0;
    u64 partition_id = 0;
    u64 program_id = 0;
    std::string product_code;
    u32 exheader_size = 0;
    std::array<u8, 8> flags{};
    NcchArea plain;
    NcchArea logo;
    NcchArea exefs;
    NcchArea romfs;

    u8 crypto_method() const { return flags[3]; }
    /// The platform byte says that only the new model runs this title.
    bool needs_new_model() const { return flags[4] == 2; }
    bool states_no_encryption() const { return bit(flags[7], 2); }
    bool has_romfs() const { return romfs.size != 0 && !bit(flags[7], 1); }
};

struct ExeFsEntry {
    std::string name;
    u64 offset = 0; ///< From the end of the ExeFS header.
    u64 size = 0;
    std::array<u8, 32> hash{}; ///< SHA-256, never verified.
};

inline constexpr u64 ncch_header_size = 0x200;
inline constexpr u64 exefs_header_size = 0x200;

/// These look at the magic only.
bool is_ncsd(std::span<const u8> image);
bool is_ncch(std::span<const u8> partition);

FsResult<NcsdHeader> parse_ncsd_header(std::span<const u8> image);
FsResult<NcchHeader> parse_ncch_header(std::span<const u8> partition);

/// The used slots in their order. Errors count from `exefs_offset`, the place of `exefs` in its image.
FsResult<std::vector<ExeFsEntry>> parse_exefs_header(std::span<const u8> exefs, u64 exefs_offset = 0);

} // namespace fs
