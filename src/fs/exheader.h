// The extended header of an executable partition: where the title's code goes in memory, and what the title
// asks of the system.
#pragma once

#include <array>
#include <bitset>
#include <span>
#include <string>
#include <vector>

#include "fs/error.h"

namespace fs {

inline constexpr u64 exheader_size = 0x400;

/// Bit 0 of this byte is `ExHeader::code_compressed`.
inline constexpr u64 exheader_flags_offset = 0x0D;

struct ExHeader {
    struct Segment {
        u32 address = 0;
        u32 pages = 0;
        u32 size = 0;

        u64 mapped_size() const { return u64{pages} * 0x1000; }
    };

    /// In the order of the FCRAM regions.
    enum class MemoryType : u8 { application, system, base };

    std::string title;
    bool code_compressed = false;
    bool sd_application = false;
    u16 remaster_version = 0;
    Segment text;
    u32 stack_size = 0;
    Segment rodata;
    Segment data;
    u32 bss_size = 0; ///< Counted from the last byte of `data`.
    std::vector<u64> dependencies;
    u64 save_data_size = 0;
    u64 jump_id = 0;

    u64 program_id = 0;
    u32 core_version = 0;
    /// Larger cache, faster processor. Kept as stored; nothing here depends on them.
    std::array<bool, 2> new_model_flags{};
    /// The application's memory on the new model: 124 MiB for 1 and 3, 178 MiB for 2. With any other value,
    /// `system_mode` counts there too.
    u8 new_model_mode = 0;
    u8 ideal_processor = 0;
    u8 affinity_mask = 0;
    u8 system_mode = 0; ///< 0 to 4: the application has 64, 96, 80, 72 or 32 MiB.
    u8 priority = 0;
    std::vector<std::string> services;
    u8 resource_limit_category = 0;

    std::bitset<192> system_calls;
    u16 kernel_version = 0; ///< Major in the high byte, minor in the low one.
    u32 handle_table_size = 512;
    MemoryType memory_type = MemoryType::application;
    bool shared_device_memory = false;

    /// In the code image the segments follow each other in whole pages.
    u64 rodata_code_offset() const { return text.mapped_size(); }
    u64 data_code_offset() const { return rodata_code_offset() + rodata.mapped_size(); }
};

FsResult<ExHeader> parse_exheader(std::span<const u8> bytes);

} // namespace fs
