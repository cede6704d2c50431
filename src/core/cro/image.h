// A module's header and tables as they lie in guest memory. They are the title's, so they may say anything: a
// `CroImage` lets one load or unload walk them only in proportion to the module's size.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "fs/cro_format.h"

namespace memory {
struct Memory;
}

namespace core {

struct CroImage {
    /// Make a new one for each load or unload.
    CroImage(memory::Memory& guest_memory, u32 base_address, u32 given_size);

    /// The addresses of a table's entries, once the header is rebased.
    std::vector<u32> entries(fs::cro::Table table);
    /// The addresses of the entries of a list whose address and count stand at `description`.
    std::vector<u32> entries_at(u32 description, u32 entry_size);
    /// Empty for the address 0.
    std::string name_at(u32 address);

    /// Must be asked before `bytes` bytes of tables are walked. False, with one warning, once the sum is many
    /// times the module's size: then its entries lead to the same places again and again.
    bool may_walk(u64 bytes);

    memory::Memory& memory;
    const u32 base;
    const u32 size;
    /// While the module is being loaded: where the title will copy its data segment from afterwards.
    std::optional<u32> data_in_image;

private:
    void warn_once();

    /// As much of `size` as is mapped and could be tables.
    u64 extent = 0;
    u64 allowance = 0;
    bool warned = false;
};

enum class SegmentKind : u8 { Code, RoData, Data, Bss };

struct CroSegment {
    /// Counted from the module's base; in a loaded module, an address.
    u32 offset = 0;
    u32 size = 0;
    SegmentKind kind = SegmentKind::Code;
};

std::string_view kind_name(SegmentKind kind);

/// A word of the header.
u32 cro_read_word(const CroImage& image, u32 offset);
void cro_write_word(const CroImage& image, u32 offset, u32 value);

/// Nothing beyond the table's end.
std::optional<CroSegment> cro_segment(const CroImage& image, u32 index);
/// The whole table.
std::vector<CroSegment> cro_segments(CroImage& image);
/// Only the offset ever changes.
void cro_write_segment(const CroImage& image, u32 index, u32 offset);

/// The address of a place in a loaded module; nothing when it lies in no segment.
std::optional<u32> resolve_tag(const CroImage& image, u32 tag);

} // namespace core
