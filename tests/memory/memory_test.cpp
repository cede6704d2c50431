// What model_test.cpp leaves out: the physical layout, queries, messages, the recorder and the GPU's
// addresses.
#include <doctest/doctest.h>

#include "memory/gpu_addresses.h"
#include "support/log_capture.h"

using namespace memory;

namespace {

constexpr u32 heap = 0x08000000;
constexpr u32 linear_heap = 0x14000000;

Memory memory_with_heap(u32 pages, u32 permissions = permission::read_write) {
    Memory memory;
    memory.map_physical(heap, fcram_base, pages * page_size, permissions, MemoryState::Private);
    return memory;
}

} // namespace

TEST_CASE("FCRAM is split into three areas") {
    const auto areas = [](u8 model, u32 application_size) {
        const PhysicalMemory physical(model, application_size);
        return std::array{physical.application_area, physical.system_area, physical.base_area};
    };
    using Areas = std::array<FcramArea, 3>;
    CHECK(areas(0, 64 << 20) == Areas{{{0, 16384}, {16384, 8192}, {24576, 8192}}});
    CHECK(areas(1, 64 << 20) == Areas{{{0, 16384}, {16384, 8192}, {24576, 40960}}});
    CHECK(areas(0, 80 << 20) == Areas{{{0, 20480}, {20480, 8192}, {28672, 4096}}});
    CHECK(areas(0, 96 << 20) == Areas{{{0, 24576}, {24576, 4096}, {28672, 4096}}});
    CHECK(areas(0, 178 << 20) == Areas{{{0, 32768}, {32768, 0}, {32768, 0}}});
}

TEST_CASE("a query gives the region or the gap") {
    Memory memory = memory_with_heap(3);
    memory.unmap(heap + page_size, page_size);
    const u32 end = heap + 3 * page_size;
    CHECK(memory.query(0x1234) == MemoryInfo{0, heap, 0, MemoryState::Free});
    CHECK(memory.query(heap + page_size) == MemoryInfo{heap + page_size, page_size, 0, MemoryState::Free});
    CHECK(memory.query(end - 1) == MemoryInfo{end - page_size, page_size, 3, MemoryState::Private});
    CHECK(memory.query(end) == MemoryInfo{end, 0xFFFFF000 - end, 0, MemoryState::Free});

    CHECK(memory.is_range_mapped(heap, page_size));
    CHECK(memory.is_range_mapped(0, 0));
    CHECK_FALSE(memory.is_range_mapped(heap + 1, page_size));
    CHECK_FALSE(memory.is_range_mapped(heap, ~u64{0}));
}

TEST_CASE("a mapping at a region's base leaves the rest of that region") {
    Memory memory = memory_with_heap(3);
    memory.map_physical(heap, vram_base, page_size, permission::read, MemoryState::Shared);
    CHECK(memory.query(heap) == MemoryInfo{heap, page_size, 1, MemoryState::Shared});
    CHECK(memory.query(heap + page_size) ==
          MemoryInfo{heap + page_size, 2 * page_size, 3, MemoryState::Private});
}

TEST_CASE("no region reaches past the address space") {
    Memory memory;
    memory.map_physical(0xFFFFF000, vram_base, 2 * page_size, permission::read, MemoryState::Code);
    CHECK(memory.query(0xFFFFF000).size == page_size);
}

TEST_CASE("a page mapped again keeps nothing of its old mapping") {
    Memory memory = memory_with_heap(2);
    const LogCapture log;
    const u32 last_vram_page = vram_base + vram_size - page_size;
    memory.map_physical(heap, last_vram_page, 2 * page_size, permission::read, MemoryState::Static);
    CHECK(memory.mapped_pages() ==
          std::vector<PageMapping>{{heap / page_size, last_vram_page, no_physical_address}});
    CHECK(memory.fast_write[heap / page_size] == nullptr);
    CHECK_FALSE(memory.mirror(0x1000, heap + 2 * page_size, 1));
    CHECK(log.messages() == std::vector<std::string>{"map: no physical memory at 0x18600000",
                                                     "mirror: source 0x08002000 is not mapped"});
}

TEST_CASE("accesses that have nowhere to go are counted, and logged once a page") {
    Memory memory = memory_with_heap(1, permission::read);
    const LogCapture log;
    const u32 last_word = heap + page_size - 4;

    write_word(memory, last_word, 0, 1);
    CHECK(read_word(memory, last_word, 0) == 0);
    CHECK(memory.invalidate_word(last_word, 0x61626364));
    CHECK_FALSE(memory.invalidate_word(last_word + 3, 0xFF));
    CHECK(bus_read32(memory, last_word + 2) == 0xFF62);
    CHECK(memory.read_cstring(last_word, 2) == "dc");
    CHECK(memory.read_cstring(last_word, 100) == "dcb\xEF\xBF\xBD");
    CHECK_FALSE(write_physical(memory, vram_base + vram_size - 1, std::array<u8, 2>{1, 1}));
    CHECK(memory.physical.vram[vram_size - 1] == 0);

    CHECK(memory.unmapped_accesses.total == 3);
    CHECK(memory.unmapped_accesses.per_page == std::map<u32, u32>{{heap, 1}, {heap + page_size, 2}});
    CHECK(log.messages() ==
          std::vector<std::string>{"access to unmapped guest address 0x08000FFC",
                                   "access to unmapped guest address 0x08001000",
                                   "write of 2 bytes to unbacked physical address 0x185FFFFF"});
}

TEST_CASE("a hook runs before the access, and the host's own accesses leave watches alone") {
    Memory memory = memory_with_heap(1);
    const WatchHooks::Hook write_back = [](void*, u32 value, Memory& watched, u32 start, u32) {
        bus_write32(watched, start, value);
    };
    add_watch_range(memory, WatchSet::reads, heap, 4);
    add_watch_range(memory, WatchSet::writes, heap + 4, 4);
    CHECK(bus_read32(memory, heap) == 0);

    memory.hooks = WatchHooks{write_back, write_back, nullptr, 0x11223344};
    CHECK(bus_read32(memory, heap) == 0x11223344);
    bus_write8(memory, heap + 4, 0xFF);
    CHECK(bus_read32(memory, heap + 4) == 0x112233FF);

    const u64 generation = memory.watch_pages(fcram_base, 4);
    memory.invalidate_word(heap, 0);
    CHECK_FALSE(memory.pages_unchanged_since(fcram_base, 4, generation));
}

TEST_CASE("the recorder keeps first values, and a limited one overflows") {
    Memory memory = memory_with_heap(1);
    bus_write16(memory, heap, 0x0201);
    start_write_recording_limited(memory);
    bus_write16(memory, heap, 7);
    bus_write8(memory, heap + 1, 9);
    CHECK(std::ranges::equal(memory.recorder.old_bytes(),
                             std::vector<WriteRecorder::OldByte>{{heap, 1}, {heap + 1, 2}}));

    for (u32 index = 0; index < 256; ++index) write_word(memory, heap, index, 0);
    CHECK_FALSE(memory.recorder.overflowed());
    bus_write8(memory, heap, 0);
    CHECK(memory.recorder.overflowed());

    start_write_recording(memory);
    for (u32 index = 0; index < 1024; ++index) write_word(memory, heap, index, 0);
    CHECK(memory.recorder.old_bytes().size() == page_size);
    CHECK_FALSE(memory.recorder.overflowed());
    CHECK(memory.recorder.old_value(heap + page_size - 1) == 0);

    start_write_recording(memory);
    u32 remembered = 0;
    for (u32 offset = 0; offset < page_size; ++offset)
        remembered += memory.recorder.old_value(heap + offset).has_value();
    CHECK(remembered == 0);
}

TEST_CASE("records in guest memory") {
    Memory memory = memory_with_heap(1);
    write_word(memory, heap + 0x188, 0, 0x123 << 14 | 0x402);
    write_word(memory, heap + 0x188, 1, 0xABC);
    CHECK(static_buffer(memory, heap, 1).size == 0x123);
    CHECK(static_buffer(memory, heap, 1).address == 0xABC);
}

TEST_CASE("the GPU reaches VRAM and the linear heap without the page tables") {
    Memory memory = memory_with_heap(1);
    const auto slice = [&](u32 address, u64 length) {
        return host_slice_for_gpu(memory, linear_heap, address, length);
    };
    CHECK(slice(0x1F5FFFFF, 1) == &memory.physical.vram[vram_size - 1]);
    CHECK(slice(0x1F5FFFFF, 2) == nullptr);
    CHECK(slice(linear_heap + 8, 8) == &memory.physical.fcram[8]);
    CHECK(slice(linear_heap - 1, 1) == nullptr);
    CHECK(slice(linear_heap + first_model_fcram_size, 1) == nullptr);
    CHECK(slice(linear_heap, ~u64{0}) == nullptr);

    write_word(memory, heap, 1, 5);
    memory.physical.vram[4] = 6;
    for (const auto& [address, word] :
         {std::pair{fcram_base, 5u}, {vram_base, 6u}, {heap, 5u}, {0x1000u, 0u}}) {
        std::vector<u32> words{9, 9, 9};
        read_physical_for_gpu(memory, linear_heap, address, 11, words);
        CHECK(words == std::vector<u32>{0, word});
    }
}
