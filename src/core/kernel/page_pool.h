// Hands out the pages of FCRAM to the loader, the kernel and the services. Sizes are in bytes and are rounded
// up to whole pages.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "core/kernel/object.h"

namespace memory {
struct Memory;
}

namespace core {

enum class FcramRegion : u8 { application, system, base };

enum class PageSearch : u8 { upwards, downwards };

/// The physical address of the first run of free pages that is long enough, now in use and zeroed.
/// A size of 0 takes nothing and gives the start of FCRAM.
std::optional<u32> take_pages(memory::Memory& memory, FcramRegion region, u64 size, PageSearch search);

struct PageRun {
    u32 physical_address = 0;
    u32 size = 0;
};

/// For memory that may lie in pieces: one run from the top of the region if one is long enough, else several.
/// None when too few pages are free.
std::vector<PageRun> take_page_runs(memory::Memory& memory, FcramRegion region, u32 size);

/// Whatever lies outside FCRAM is ignored.
void give_back_pages(memory::Memory& memory, u32 physical_address, u32 size);

u32 region_bytes(const memory::Memory& memory, FcramRegion region);
u32 used_bytes(const memory::Memory& memory, FcramRegion region);

struct ServiceBlock {
    ObjectId id = 0;
    u32 physical_address = 0;
};

/// A service's shared memory: a zeroed block from the base region, or nothing when that is full. The service
/// holds its one reference, and gives the title handles with `Kernel::create_handle`.
std::optional<ServiceBlock> create_service_block(ObjectTable& objects, memory::Memory& memory,
                                                 std::string name, u32 size);

/// Drops one reference. With its last reference, a block that nobody has mapped also gives back the pages
/// that were taken for it.
void release_object(ObjectTable& objects, memory::Memory& memory, ObjectId id);

} // namespace core
