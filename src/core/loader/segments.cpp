// The title's code, BSS and stack, placed from the top of its FCRAM region downwards.
#include "core/kernel/page_pool.h"
#include "core/loader/loader.h"
#include "core/loader/log.h"
#include "core/loader/mods.h"

#include "core/system.h"

namespace core {

namespace {

// In bytes; a smaller stack size in the exheader is raised to this.
constexpr u64 smallest_stack = 0x4000;
constexpr const char* code_too_small = "the code image is too small for the segments the exheader describes";

// `place` says where the segment lies in the title's memory, `code_offset` where its bytes start
// in the code image.
struct CodeSegment {
    std::string_view name;
    fs::ExHeader::Segment place;
    u64 code_offset;
    u32 permissions;
};

// One request to `map_block`. `purpose` ends up in the error message when FCRAM runs out.
struct Block {
    std::string_view purpose;
    u32 address;
    u64 size;
    u32 permissions;
    memory::MemoryState state;
};

/// Maps fresh, zeroed pages and gives their physical address.
base::Result<u32> map_block(memory::Memory& memory, const fs::ExHeader& exheader, const Block& block) {
    // The exheader's memory type picks the FCRAM region, so a title's blocks all draw on the same
    // one.
    const auto region = static_cast<FcramRegion>(exheader.memory_type);
    const auto physical_address = take_pages(memory, region, block.size, PageSearch::downwards);
    if (!physical_address) return base::fail("there is not enough FCRAM for {}", block.purpose);
    memory.map_physical(block.address, *physical_address, block.size, block.permissions, block.state);
    return *physical_address;
}

/// The part of the range that lies within the code.
std::span<const u8> part_of(std::span<const u8> code, u64 offset, u64 size) {
    // Both ends are clamped, so an offset past the end gives an empty span instead of undefined
    // behaviour. For 0x5800 bytes of code, offset 0x5000 and size 0x1000 give the last 0x800
    // bytes.
    const auto rest = code.subspan(std::min<u64>(offset, code.size()));
    return rest.first(std::min<u64>(size, rest.size()));
}

base::Result<void> map_segment(memory::Memory& memory, const fs::ExHeader& exheader,
                               const CodeSegment& segment, std::span<const u8> code) {
    const fs::ExHeader::Segment& place = segment.place;
    // A segment without pages is left out and is no error.
    if (place.pages == 0) return {};
    const auto physical_address = map_block(memory, exheader,
                                            {"a code segment", place.address, place.mapped_size(),
                                             segment.permissions, memory::MemoryState::Code});
    TRY(physical_address);
    // Older packers count the BSS into the data's size, so the code may end before its last segment does.
    if (code.size() < segment.code_offset) return base::Error{code_too_small};
    // Whole pages are copied, not just `place.size` bytes, so code between the declared size and
    // the page's end arrives too. Where the image ends early, the fresh pages stay zero.
    write_physical(memory, *physical_address, part_of(code, segment.code_offset, place.mapped_size()));
    loader_log.debug("mapped {} at 0x{:08X}, 0x{:X} bytes in 0x{:X}", segment.name, place.address, place.size,
                     place.mapped_size());
    return {};
}

/// Mods may append code of their own to the data segment. It goes into the BSS.
base::Result<void> map_bss(memory::Memory& memory, const fs::ExHeader& exheader, std::span<const u8> code) {
    const fs::ExHeader::Segment& data = exheader.data;
    // Widened to 64 bits so that the sum can't wrap. The BSS starts right behind the data's bytes,
    // so its first part may fit into the data's last page, and no block is needed if all of it
    // does.
    const u64 data_and_bss = u64{data.size} + exheader.bss_size;
    if (data_and_bss <= data.mapped_size()) return {};
    const u32 address = data.address + data.mapped_size();
    // With 0x1000-byte pages, data of 0x1800 bytes mapped as 0x2000 and a BSS of 0x2000 make
    // 0x3800 in total. The 0x1800 past the mapped data round up to a block of 0x2000.
    const u64 size = align_up(data_and_bss - data.mapped_size(), memory::page_size);
    const auto physical_address =
        map_block(memory, exheader,
                  {"BSS", address, size, memory::permission::read_write, memory::MemoryState::Private});
    TRY(physical_address);
    loader_log.debug("mapped .bss at 0x{:08X}, 0x{:X} bytes", address, size);

    // `code.size()` serves as a size that is sure to reach the end; `part_of` cuts it to what is
    // left.
    const auto extra = part_of(code, exheader.data_code_offset() + data.mapped_size(), code.size());
    if (extra.empty()) return {};
    const auto placed = part_of(extra, 0, size);
    write_physical(memory, *physical_address, placed);
    loader_log.info("0x{:X} bytes of code past .data, from a mod, are in the BSS at 0x{:08X}", placed.size(),
                    address);
    if (extra.size() > size)
        loader_log.warn("0x{:X} bytes of a mod's code reach past the BSS and are left out",
                        extra.size() - size);
    return {};
}

} // namespace

// Works from the game's exheader even when the code is the update's, so mods have to be applied to
// that header first. On an error, blocks mapped so far are not unmapped here.
base::Result<bool> map_code_segments(System& system, const fs::Ncch& game) {
    const auto code = patched_code(game, system.config.data_dir);
    if (!code) return base::Error{code.error().message()};
    const fs::ExHeader& exheader = game.exheader;
    const CodeSegment segments[] = {
        {".text", exheader.text, 0, memory::permission::read | memory::permission::execute},
        {".rodata", exheader.rodata, exheader.rodata_code_offset(), memory::permission::read},
        {".data", exheader.data, exheader.data_code_offset(), memory::permission::read_write},
    };
    // Each block takes its pages from the region downwards, so this order, with the BSS last, also
    // shapes the physical layout.
    for (const CodeSegment& segment : segments)
        TRY(map_segment(system.memory, exheader, segment, code->bytes));
    TRY(map_bss(system.memory, exheader, code->bytes));
    return code->changed_by_mod;
}

base::Result<void> map_main_stack(memory::Memory& memory, const fs::ExHeader& exheader) {
    // A stack size of 0x1234 rounds up to 0x2000 and is then raised to 0x4000; 0x4800 becomes
    // 0x5000.
    const u64 size = std::max(align_up(exheader.stack_size, memory::page_size), smallest_stack);
    // The top is fixed, so a larger stack begins at a lower address.
    const u32 address = main_stack_top - size;
    TRY(map_block(
        memory, exheader,
        {"the main stack", address, size, memory::permission::read_write, memory::MemoryState::Locked}));
    loader_log.debug("mapped the main stack at 0x{:08X}, 0x{:X} bytes", address, size);
    return {};
}

} // namespace core
