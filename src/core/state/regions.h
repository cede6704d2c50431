// The console's four memories as a state carries them, and the ways to copy one. Source and destination of a
// copy have the same length.
#pragma once

#include <array>
#include <span>

#include "core/state/raw_parts.h"

namespace memory {
struct PhysicalMemory;
}

namespace core {

using RegionViews = std::array<std::span<const u8>, state_region_count>;

std::array<std::span<u8>, state_region_count> regions_of(memory::PhysicalMemory& physical);

bool region_sizes_differ(const RegionViews& saved, memory::PhysicalMemory& physical);

/// Writes only the pages that differ, and gives their number. So a page that the title has never used goes on
/// taking none of the computer's memory.
size_t copy_changed_pages(std::span<u8> destination, std::span<const u8> source);

/// The next two functions copy the four quarters of a large region on different cores.
size_t copy_changed_pages_parallel(std::span<u8> destination, std::span<const u8> source);
void copy_region_quartered(std::span<u8> destination, std::span<const u8> source);

} // namespace core
