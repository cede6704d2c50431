// How the guest's address space lies over the physical memories, and which pages of FCRAM are taken, as a
// value that holds no pointer of this process.
#pragma once

#include "base/result.h"
#include "memory/memory.h"

namespace core {

struct SavedMemoryMap {
    /// `regions` and `pages` are in ascending order. Of two entries for one address the later counts.
    std::vector<memory::MemoryRegion> regions;
    std::vector<memory::PageMapping> pages;
    std::vector<u8> fcram_pages;
    memory::FcramArea application_area, system_area, base_area;
};

SavedMemoryMap capture_memory_map(const memory::Memory& memory);

/// Refuses a map that leads outside the memories of this console.
base::Result<void> check_memory_map(const memory::Memory& memory, const SavedMemoryMap& map);

/// The map must have passed the check. Every watch is dropped, and so is the count of unmapped accesses.
void restore_memory_map(memory::Memory& memory, SavedMemoryMap map);

/// For a state of the console's other model, which has another amount of memory.
base::Error other_memory_size();

} // namespace core
