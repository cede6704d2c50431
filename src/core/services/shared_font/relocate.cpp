#include "core/services/shared_font/shared_font.h"

#include "base/bytes.h"
#include "base/log/log.h"
#include "memory/memory.h"

namespace core {

namespace {

constexpr base::Log logger{"morvek_core::services::shared_font"};

constexpr u32 header_size_field = font_start + 6;
constexpr u32 section_count_field = font_start + 16;
/// Pointers lead to a section's content, behind its magic and size.
constexpr u32 section_header_size = 8;

// Where the sections "FINF" and "TGLP" hold pointers.
constexpr u32 to_sheet_description = 0x10, to_widths = 0x14, to_maps = 0x18, to_sheets = 0x1C;
// Where the content of "CWDH" and of "CMAP" points to the next section of that kind.
constexpr u32 to_next_widths = 4, to_next_map = 8;

constexpr u32 max_sections_searched = 16, max_chain_length = 256;

std::optional<u64> find_section(std::span<const u8> block, std::string_view magic) {
    base::ByteReader reader(block);
    u64 section = font_start + reader.at<u16>(header_size_field);
    for (u32 left = std::min(reader.at<u32>(section_count_field), max_sections_searched); left > 0; --left) {
        if (base::text_of(reader.bytes_at(section, magic.size())) == magic) return section;
        section += reader.at<u32>(section + 4);
    }
    return std::nullopt;
}

struct Relocation {
    std::span<u8> block;
    u32 address;
    u32 distance;

    /// Moves the pointer in a field and gives the offset that it then leads to; nothing for a null pointer or
    /// a field outside the font.
    std::optional<u64> move_pointer(u64 field) const {
        const u32 pointer = base::ByteReader(block).at<u32>(field);
        if (pointer == 0) return std::nullopt;
        base::store<u32>(&block[field], pointer + distance);
        return pointer + distance - address;
    }

    void move_chain(u64 first_field, u32 next_field) const {
        auto link = move_pointer(first_field);
        for (u32 step = 0; link && step < max_chain_length; ++step) link = move_pointer(*link + next_field);
    }
};

} // namespace

bool holds_shared_font(std::span<const u8> block) {
    if (block.size() <= font_start + 4) return false;
    const auto magic = base::text_of(block.subspan(font_start, 4));
    return magic == "CFNT" || magic == "CFNU";
}

bool move_font_pointers(std::span<u8> block, u32 address) {
    const u64 font_end = u64{font_start} + base::ByteReader(block).at<u32>(font_start + font_size_field);
    block = block.first(std::min<u64>(block.size(), font_end));

    const auto information = find_section(block, "FINF"), sheets = find_section(block, "TGLP");
    if (!information || !sheets) return false;
    // One pointer whose target is known tells how far all of them are off.
    const u32 wanted = address + static_cast<u32>(*sheets) + section_header_size;
    const u32 distance = wanted - base::ByteReader(block).at<u32>(*information + to_sheet_description);
    if (distance == 0) return false;

    const Relocation relocation{block, address, distance};
    relocation.move_pointer(*information + to_sheet_description);
    relocation.move_pointer(*sheets + to_sheets);
    relocation.move_chain(*information + to_widths, to_next_widths);
    relocation.move_chain(*information + to_maps, to_next_map);
    return true;
}

void relocate_shared_font(memory::Memory& memory, u32 address, u32 physical_address, u32 size) {
    u8* const start = memory.physical.host_pointer(physical_address, size);
    if (!start || !holds_shared_font({start, size}) || !move_font_pointers({start, size}, address)) return;
    memory.invalidate_pages(physical_address, size);
    logger.debug("relocated the shared font for its mapping at 0x{:08X}", address);
}

} // namespace core
