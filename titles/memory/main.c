// Heap, linear memory, aliases and shared blocks: where they land, what the kernel says about them, and that
// they always arrive zeroed. Amounts are printed as differences, since the title's own size takes some too.
#include "svc.h"

enum { page = 0x1000, mebibyte = 0x100000 };
enum { info_used_memory = 2, info_linear_to_physical = 20 };
enum { system_info_used_memory = 0, base_region = 3 };
enum { resource_priority, resource_memory, resource_threads, resource_unknown = 9 };

static u32 process_info(u32 type) {
    u64 value = 0;
    svc_get_process_info(&value, CURRENT_PROCESS, type);
    return value;
}

static u32 base_region_use(void) {
    u64 value = 0;
    svc_get_system_info(&value, system_info_used_memory, base_region);
    return value;
}

static Result control(u32 operation, const void* address, const void* source, u32 size) {
    u32 unused;
    return svc_control_memory(&unused, operation, (u32)address, (u32)source, size, PERMIT_READ_WRITE);
}

static void describe(const char* what, const void* address) {
    MemoryInfo info;
    svc_query_memory(&info, (u32)address);
    print("%s: %08X, %X bytes, permissions %u, state %u", what, info.base, info.size, info.permissions,
          info.state);
}

static const char* contents(const void* start, u32 size) {
    for (const volatile u8* byte = start; size-- > 0; ++byte) {
        if (*byte != 0) return "dirty";
    }
    return "zero";
}

static void show_heap(void) {
    const u32 used = process_info(info_used_memory);
    u8* const first = allocate_heap(3 * page);
    u8* const second = allocate_heap(page);
    describe("heap", first + page);
    describe("more heap", second);
    memset(first, 0xEE, 4 * page);

    control(MEMORY_FREE, first + page, 0, page);
    describe("hole", first + page);
    describe("after the hole", first + 2 * page);
    print("in use: %X", process_info(info_used_memory) - used);

    control(MEMORY_FREE, first, 0, 4 * page);
    control(MEMORY_ALLOCATE, first, 0, 4 * page);
    print("heap used before: %s", contents(first, 4 * page));
    control(MEMORY_FREE, first, 0, 4 * page);
    print("in use: %X", process_info(info_used_memory) - used);
}

static void show_linear(void) {
    const u32 to_physical = process_info(info_linear_to_physical);
    u8* const first = allocate_linear(2 * page);
    u8* const second = allocate_linear(page);
    memset(first, 0xEE, 3 * page);
    control(MEMORY_FREE, first, 0, 2 * page);
    u8* const too_big_for_the_gap = allocate_linear(3 * page);
    u8* const in_the_gap = allocate_linear(2 * page);
    print("linear, physically: %08X %08X %08X %08X", (u32)first + to_physical, (u32)second + to_physical,
          (u32)too_big_for_the_gap + to_physical, (u32)in_the_gap + to_physical);
    MemoryInfo info;
    svc_query_memory(&info, (u32)in_the_gap);
    print("linear used before: %s, state %u; its neighbour: %s", contents(in_the_gap, 2 * page), info.state,
          contents(second, page));
}

static void show_alias(void) {
    volatile u8* const low = allocate_heap(page);
    volatile u8* const high = allocate_heap(page);
    u8* const alias = (u8*)0x0E000000;
    const u32 used = process_info(info_used_memory);
    control(MEMORY_MAP, alias, (u8*)low, 2 * page);
    alias[1] = 11;
    alias[page + 2] = 22;
    describe("alias", alias);
    control(MEMORY_UNMAP, alias, 0, page);
    control(MEMORY_FREE, alias + page, 0, page);
    print("written through the alias: %u %u, given back with it: %X", low[1], high[2],
          used - process_info(info_used_memory));
}

static void show_blocks(void) {
    u8* const chosen = (u8*)0x10000000;
    u8* const second_view = (u8*)0x11000000;
    const u32 used = base_region_use();
    Handle block;
    svc_create_memory_block(&block, 0, page + 1);
    svc_map_memory_block(block, 0, PERMIT_READ_WRITE);
    svc_map_memory_block(block, (u32)second_view, PERMIT_READ);
    describe("block", chosen);
    describe("its second view", second_view);
    print("block: %s, took %X", contents(chosen, 2 * page), base_region_use() - used);
    ((volatile u8*)chosen)[page] = 33;
    print("seen in the second view: %u", ((volatile u8*)second_view)[page]);

    Handle own;
    u8* const heap = allocate_heap(2 * page);
    heap[page] = 44;
    svc_create_memory_block(&own, (u32)heap + page, page);
    svc_unmap_memory_block(block, (u32)second_view);
    svc_map_memory_block(own, (u32)second_view, PERMIT_READ);
    MemoryInfo info;
    svc_query_memory(&info, (u32)second_view + page);
    print("block of the heap: %u, the page after it has state %u", *(volatile u8*)second_view, info.state);
}

static void show_limits(void) {
    static const u32 names[] = {resource_priority, resource_memory, resource_threads, resource_unknown};
    u64 limits[COUNT_OF(names)], current[COUNT_OF(names)];
    Handle handle;
    svc_get_resource_limit(&handle, CURRENT_PROCESS);
    svc_get_resource_limit_limit_values(limits, handle, names, COUNT_OF(names));
    svc_get_resource_limit_current_values(current, handle, names, COUNT_OF(names));
    print("limits: priority %llu, %llu MiB, %llu of %llu threads, unknown %llu", limits[0],
          limits[1] / mebibyte, current[2], limits[2], limits[3]);

    const u32 room = limits[1] - current[1];
    const Result too_much = control(MEMORY_ALLOCATE, 0, 0, room + page);
    const Result all = control(MEMORY_ALLOCATE, 0, 0, room);
    print("a page too many: %08X, all the rest: %08X, then: %08X", too_much, all,
          control(MEMORY_ALLOCATE | MEMORY_LINEAR, 0, 0, page));
}

int main(void) {
    show_heap();
    show_linear();
    show_alias();
    show_blocks();
    show_limits();
    return 0;
}
