// Where the bytes of a memory block lie. A block that a title makes from its own memory may span several
// allocations, and neighbours in the heap are not neighbours in physical memory.
#pragma once

#include <span>
#include <vector>

#include "core/kernel/object.h"
#include "memory/memory.h"

namespace core {

/// The mapped parts of a range, in ascending order.
std::vector<memory::MemoryRegion> mapped_runs(const memory::Memory& memory, u32 address, u32 size);

/// Whether the block's first page is what the title sees at the address.
bool begins_at(const memory::Memory& memory, const SharedMemory& block, u32 address);

/// Bytes of a block that follow each other in physical memory.
struct BlockRun {
    /// Counted from the first byte that was asked for.
    u32 offset = 0;
    u32 size = 0;
    u32 physical_address = 0;
};

/// Where `size` bytes of the block lie, from `offset` on. Empty unless all of them are inside the block.
std::vector<BlockRun> block_runs(const memory::Memory& memory, const SharedMemory& block, u64 offset,
                                 u64 size);

/// For services. Bytes that do not all lie inside the block are not written, and read as zeros.
void write_block(memory::Memory& memory, const SharedMemory& block, u64 offset, std::span<const u8> bytes);
std::vector<u8> read_block(const memory::Memory& memory, const SharedMemory& block, u64 offset, size_t size);

} // namespace core
