/*
 * Finds the physical memory behind a part of a shared block, so that services can read and write
 * it. A block made from a title's own memory is followed through the title's current mappings,
 * which may yield several runs; otherwise the block is one piece from its physical address on.
 * Both write_block and read_block go through block_runs and copy run by run.
 */
#include "core/kernel/shared_block.h"

#include <algorithm>

namespace core {

std::vector<memory::MemoryRegion> mapped_runs(const memory::Memory& memory, u32 address, u32 size) {
    std::vector<memory::MemoryRegion> runs;
    for (const auto& [base, region] : memory.regions) {
        // Clips the region to the range that was asked for. A region that lies outside it ends up
        // with its start at or past its end and is skipped.
        const u32 start = std::max(base, address);
        const u64 end = std::min(region.end(), u64{address} + size);
        if (start >= end) continue;
        runs.push_back({start, static_cast<u32>(end - start), region.physical_address + (start - base),
                        region.permissions, region.state});
    }
    return runs;
}

bool begins_at(const memory::Memory& memory, const SharedMemory& block, u32 address) {
    const memory::MemoryRegion* region = find_region(memory, address);
    return region && region->physical_address + (address - region->base) == block.physical_address;
}

std::vector<BlockRun> block_runs(const memory::Memory& memory, const SharedMemory& block, u64 offset,
                                 u64 size) {
    if (size == 0 || offset + size > block.size) return {};
    const auto first = static_cast<u32>(offset), count = static_cast<u32>(size);
    // The creator's addresses count only while they still show this block and are mapped
    // throughout. If not, the physical address recorded in the block is used.
    const bool follows_creator = block.address != 0 && begins_at(memory, block, block.address) &&
                                 memory.is_range_mapped(block.address, block.size);
    if (!follows_creator) return {{0, count, block.physical_address + first}};

    const u32 start = block.address + first;
    std::vector<BlockRun> runs;
    for (const memory::MemoryRegion& run : mapped_runs(memory, start, count))
        runs.push_back({run.base - start, run.size, run.physical_address});
    return runs;
}

void write_block(memory::Memory& memory, const SharedMemory& block, u64 offset, std::span<const u8> bytes) {
    for (const BlockRun& run : block_runs(memory, block, offset, bytes.size()))
        write_physical(memory, run.physical_address, bytes.subspan(run.offset, run.size));
}

std::vector<u8> read_block(const memory::Memory& memory, const SharedMemory& block, u64 offset, size_t size) {
    std::vector<u8> bytes(size);
    for (const BlockRun& run : block_runs(memory, block, offset, size)) {
        // A run without host memory behind it is left as zeros.
        if (const u8* source = memory.physical.host_pointer(run.physical_address, run.size))
            std::copy_n(source, run.size, &bytes[run.offset]);
    }
    return bytes;
}

} // namespace core
