// The system calls that give a title memory, alias it and take it back, and those of shared blocks.
#include <algorithm>

#include "core/kernel/calls.h"

#include "core/kernel/shared_block.h"
#include "core/services/mapped_blocks.h"
#include "core/system.h"

namespace core {

namespace {

// The values are those in the low byte of the title's flags. They start at 1, so a low byte of 0
// is an unknown operation.
enum class MemoryOperation : u8 { free = 1, reserve, allocate, map, unmap, protect };

// Lies above the byte that holds the operation: flags of 0x10003 ask for a linear allocation, and
// 3 for one on the heap.
constexpr u32 linear_flag = 0x10000;
constexpr u64 address_space_size = u64{1} << 32;
/// Where blocks go when the title has no place in mind.
constexpr u32 shared_area_base = 0x10000000;

// The sum is made in 64 bits. 0x1000 bytes at 0xFFFFF000 end exactly at the limit and fit, where a
// 32-bit sum would have wrapped to 0.
bool fits_address_space(u32 address, u64 size) {
    return address + size <= address_space_size;
}

/// Every mapping is readable.
void map_range(memory::Memory& memory, u32 address, u32 physical_address, u32 size, u32 permissions,
               memory::MemoryState state) {
    // Other bits that the title passes are dropped, so they never reach the page mapping.
    const u32 allowed = permissions & (memory::permission::write | memory::permission::execute);
    memory.map_physical(address, physical_address, size, allowed | memory::permission::read, state);
}

// Leaves the physical pages with their owner. Whoever wants them back for reuse must give them
// back first, as `free_memory` does.
void unmap(const SystemCall& call, u32 address, u32 size) {
    call.memory.unmap(address, size);
    announce_unmapping(call.system, address, size);
}

void free_memory(const SystemCall& call, u32 address, u32 size) {
    // The mapping is what tells which physical pages lie behind the range, so they are given back
    // before it is removed.
    for (const memory::MemoryRegion& run : mapped_runs(call.memory, address, size)) {
        // The pages behind anything else have another owner.
        if (run.state == memory::MemoryState::Private || run.state == memory::MemoryState::Continuous) {
            give_back_pages(call.memory, run.physical_address, run.size);
        }
    }
    unmap(call, address, size);
}

/// Linear memory grows from the bottom of the title's region and the heap from its top, so that the heap
/// does not break up the long runs that the GPU needs.
ResultCode allocate_linear(const SystemCall& call, u32 size, u32 permissions) {
    Kernel& kernel = call.kernel;
    // The pages must form one run, as the address is computed from the first of them. The heap can
    // do with scattered runs.
    const auto pages = take_pages(call.memory, kernel.application_region, size, PageSearch::upwards);
    if (!pages) {
        svc_log.error("out of linear memory allocating 0x{:X}", size);
        return svc_result::out_of_memory;
    }
    // An offset in physical memory is the same offset in linear memory: pages at `fcram_base` +
    // 0x5000 appear at `linear_base` + 0x5000. The title therefore cannot choose the address.
    const u32 address = kernel.linear_base + (*pages - memory::fcram_base);
    map_range(call.memory, address, *pages, size, permissions, memory::MemoryState::Continuous);
    // Pages may come from a gap below earlier ones, so the end only moves up when this block
    // reaches beyond it.
    kernel.linear_end = std::max(kernel.linear_end, address + size);
    svc_log.debug("linear alloc 0x{:X} -> va 0x{:08X} pa 0x{:08X}", size, address, *pages);
    call.r[1] = address;
    return svc_result::success;
}

ResultCode allocate_heap(const SystemCall& call, u32 wanted_address, u32 size, u32 permissions) {
    Kernel& kernel = call.kernel;
    // Address 0 leaves the choice to the kernel, which goes on from the highest end that the heap
    // has had.
    const u32 address = wanted_address != 0 ? wanted_address : kernel.heap_end;
    // Checked before any pages are taken, so that a refusal has nothing to give back.
    if (!mapped_runs(call.memory, address, size).empty()) {
        svc_log.error("heap of 0x{:X} at 0x{:08X} would lie over mapped memory", size, address);
        return svc_result::out_of_memory;
    }
    std::vector<PageRun> runs;
    // A range that runs past the address space leaves `runs` empty and ends in the same refusal as
    // a lack of memory, again with no pages taken.
    if (fits_address_space(address, size))
        runs = take_page_runs(call.memory, kernel.application_region, size);
    if (runs.empty()) {
        svc_log.error("out of heap memory allocating 0x{:X}", size);
        return svc_result::out_of_memory;
    }
    // Scattered physical runs become one unbroken range: runs of 0x3000 and 0x1000 bytes for
    // address 0x08000000 go to 0x08000000 and 0x08003000.
    u32 next = address;
    for (const PageRun& run : runs) {
        map_range(call.memory, next, run.physical_address, run.size, permissions,
                  memory::MemoryState::Private);
        next += run.size;
    }
    kernel.heap_end = std::max(kernel.heap_end, address + size);
    svc_log.debug("heap alloc 0x{:X} at 0x{:08X}", size, address);
    call.r[1] = address;
    return svc_result::success;
}

/// Maps each run by itself, since neighbours in the heap need not be neighbours in physical memory.
ResultCode alias_memory(memory::Memory& memory, u32 address, u32 source, u32 size, u32 permissions) {
    // The whole source is checked before the first run is mapped, so a hole in it cannot leave
    // half an alias behind.
    if (!find_region(memory, source) || !memory.is_range_mapped(source, size)) {
        svc_log.warn("svcControlMemory MAP of unmapped source 0x{:08X}", source);
        return svc_result::unmapped_address;
    }
    if (!fits_address_space(address, size)) return svc_result::out_of_memory;
    for (const memory::MemoryRegion& run : mapped_runs(memory, source, size)) {
        // A run that starts 0x2000 into the source lands 0x2000 into the alias. Both then show the
        // same physical pages, and the alias is writable whatever the title asked for. The
        // `Aliased` state keeps `free_memory` from giving back pages that belong to the source.
        map_range(memory, address + (run.base - source), run.physical_address, run.size,
                  permissions | memory::permission::write, memory::MemoryState::Aliased);
    }
    return svc_result::success;
}

void map_block(memory::Memory& memory, const SharedMemory& block, u32 address, u32 permissions) {
    for (const BlockRun& run : block_runs(memory, block, 0, block.size))
        map_range(memory, address + run.offset, run.physical_address, run.size, permissions,
                  memory::MemoryState::Shared);
}

// Takes the first gap that is large enough. For 0x3000 bytes with only the page at 0x10001000
// mapped, the start moves to 0x10002000 and the next three pages confirm it. The counters have 64
// bits so that the page can reach the end of the address space instead of wrapping to 0.
std::optional<u32> find_unmapped_range(const memory::Memory& memory, u32 size) {
    u64 start = shared_area_base;
    for (u64 page = start; page < start + size; page += memory::page_size) {
        if (page == address_space_size) return std::nullopt;
        if (memory.is_mapped(static_cast<u32>(page))) start = page + memory::page_size;
    }
    return static_cast<u32>(start);
}

} // namespace

CallResult svc::control_memory(const SystemCall& call) {
    const u32 flags = call.r[0];
    const u32 address = call.r[1];
    const u32 size = call.r[3];
    const u32 permissions = call.r[4];
    // Applies to every operation, including those that free or unmap.
    if (size % memory::page_size != 0) {
        svc_log.warn("svcControlMemory with unaligned size 0x{:X}", size);
        return svc_result::unaligned_size;
    }
    switch (static_cast<MemoryOperation>(flags & 0xFF)) {
    case MemoryOperation::allocate:
        return flags & linear_flag ? allocate_linear(call, size, permissions)
                                   : allocate_heap(call, address, size, permissions);
    case MemoryOperation::map: return alias_memory(call.memory, address, call.r[2], size, permissions);
    case MemoryOperation::free: free_memory(call, address, size); return svc_result::success;
    case MemoryOperation::unmap: unmap(call, address, size); return svc_result::success;
    case MemoryOperation::reserve:
    case MemoryOperation::protect: return svc_result::success;
    }
    svc_log.warn("svcControlMemory with unknown operation 0x{:X}", flags);
    return svc_result::invalid_operation;
}

CallResult svc::query_memory(const SystemCall& call) {
    // r2 carries the address in and the size out, so the query is finished before any register is
    // written.
    const memory::MemoryInfo info = call.memory.query(call.r[2]);
    call.r[1] = info.base;
    call.r[2] = info.size;
    call.r[3] = info.permissions;
    call.r[4] = static_cast<u32>(info.state);
    call.r[5] = 0;
    return svc_result::success;
}

CallResult svc::create_memory_block(const SystemCall& call) {
    const u32 address = call.r[1];
    // With an address, the block shares memory that the title already has. With address 0, it gets
    // pages of its own.
    SharedMemory block{
        .name = fmt::format("MemoryBlock@{:08X}", address), .address = address, .size = call.r[2]};
    if (address != 0) {
        const memory::MemoryRegion* region = find_region(call.memory, address);
        if (!region || !call.memory.is_range_mapped(address, block.size)) return svc_result::unmapped_address;
        // The region may begin well below the block: an address 0x2000 past its base needs the
        // physical address 0x2000 past the region's.
        block.physical_address = region->physical_address + (address - region->base);
    } else {
        const Kernel& kernel = call.kernel;
        const auto region =
            kernel.blocks_from_application_region ? kernel.application_region : FcramRegion::base;
        const auto pages = take_pages(call.memory, region, block.size, PageSearch::upwards);
        if (!pages) return svc_result::out_of_memory;
        block.physical_address = *pages;
    }
    return call.hand_out(std::move(block), "MemoryBlock");
}

CallResult svc::map_memory_block(const SystemCall& call) {
    const Handle handle = call.r[0];
    SharedMemory* block = call.kernel.resolve<SharedMemory>(handle);
    if (!block) return call.refuse_handle(handle);

    // The title's address comes first, then the one the block was created with. Only a block with
    // neither is placed in the shared area.
    const u32 wanted_address = call.r[1] != 0 ? call.r[1] : block->address;
    const auto address = wanted_address != 0 ? wanted_address : find_unmapped_range(call.memory, block->size);
    if (!address || !fits_address_space(*address, block->size)) return svc_result::out_of_memory;

    map_block(call.memory, *block, *address, call.r[2]);
    // Kept so that a later unmapping may pass address 0, and set before the block is announced.
    block->mapped_at = address;
    announce_mapping(call.system, *block);
    svc_log.debug("mapped {} block handle 0x{:X} at 0x{:08X} (0x{:X} bytes)", block->name, handle, *address,
                  block->size);
    return svc_result::success;
}

CallResult svc::unmap_memory_block(const SystemCall& call) {
    const SharedMemory* block = call.kernel.resolve<SharedMemory>(call.r[0]);
    if (!block) return svc_result::success;
    const u32 address = call.r[1] != 0 ? call.r[1] : block->mapped_at.value_or(0);
    // Both tests are needed. A block made from the title's own memory may name an address where
    // the original mapping lies, and that one must not be removed in place of a shared mapping.
    const bool is_mapped_there = begins_at(call.memory, *block, address) &&
                                 call.memory.query(address).state == memory::MemoryState::Shared;
    // `unmap` would round the size down, but mapping has rounded it up.
    if (is_mapped_there) unmap(call, address, static_cast<u32>(align_up(block->size, memory::page_size)));
    return svc_result::success;
}

} // namespace core
