// Opens a title image (cartridge, installable archive or bare executable) as far as the recompiler needs it:
// the executable's code and the RomFS. Only the pages that are asked for are read from the disk.
#pragma once

#include <filesystem>
#include <optional>
#include <span>
#include <vector>

#include "base/file_map.h"
#include "base/result.h"
#include "fs/romfs.h"

namespace recompiler {

inline constexpr size_t exheader_size = 0x400;

struct CodeSegmentInfo {
    u32 address = 0;
    u32 pages = 0;
    u32 size = 0;
};

struct ExHeaderInfo {
    CodeSegmentInfo text;
    CodeSegmentInfo rodata;
    CodeSegmentInfo data;
    bool compressed = false;
};

struct TitleImage {
    base::FileMap file;
    u64 program_id = 0;
    ExHeaderInfo exheader;
    /// Nothing when it is missing or broken: that only costs the title its modules.
    std::optional<fs::RomFsView> romfs;
    u64 code_offset = 0;
    u64 code_size = 0;
};

/// Refuses updates, downloadable content and encrypted dumps.
base::Result<TitleImage> read_title_image(const std::filesystem::path& path);

/// Decompressed.
base::Result<std::vector<u8>> read_code(const TitleImage& title);

ExHeaderInfo parse_exheader(std::span<const u8> bytes);

} // namespace recompiler
