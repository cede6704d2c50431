/*
 * Runs fills, texture copies and DMA copies on a bare GPU, then reads guest memory back and
 * compares it with bytes worked out in plain loops. Fills and texture copies take physical
 * addresses, while put, bytes and dma_copy take virtual ones, so the same VRAM is vram_base in one
 * call and vram_virtual_base in the next. Cases that install a FakeRenderer also compare its list
 * of call strings, which pins down what the renderer is asked and in what order.
 */
#include <doctest/doctest.h>
#include <fmt/ranges.h>

#include "gpu/transfer/copies.h"
#include "gpu/transfer/memory_fill.h"
#include "support/bare_gpu.h"
#include "support/fake_renderer.h"
#include "support/log_capture.h"

using namespace memory;
using namespace gpu;

namespace {

using Bytes = std::vector<u8>;
using Calls = std::vector<std::string>;

// The period is 251, a prime, so data that lands 16, 32 or 256 bytes off differs from what was
// expected. A period of 256 would hide some of those shifts.
Bytes counting(size_t size) {
    Bytes bytes(size);
    for (size_t i = 0; i < size; ++i) bytes[i] = static_cast<u8>(i % 251);
    return bytes;
}

} // namespace

TEST_CASE_FIXTURE(BareGpu, "a fill repeats its value up to the last byte, in any memory") {
    for (const u32 address : {vram_virtual_base, heap, elsewhere}) {
        for (const u32 width : {2, 3, 4}) {
            // One byte more on either side of the 4000 filled ones. Both stay zero in the
            // expectation, so a fill that starts early or runs over is caught.
            Bytes expected(4002);
            // The lowest byte of the value comes first: width 3 gives 44 33 22 44 and so on. As
            // 4000 is not a multiple of 3, the last repeat is cut after one byte.
            for (u32 i = 0; i < 4000; ++i) expected[1 + i] = static_cast<u8>(0x44 - 0x11 * (i % width));
            memory_fill(gpu, view, view.to_physical(address) + 1, view.to_physical(address) + 4001,
                        0x11223344, width);
            CHECK(bytes(address, 4002) == expected);
        }
    }
    // An empty range is not counted: the nine fills are three addresses times three widths.
    memory_fill(gpu, view, vram_base, vram_base, 1, 4);
    CHECK(gpu.counters.fills == 9);
}

TEST_CASE_FIXTURE(BareGpu, "a fill that changes nothing still counts as a change, and reaches the renderer") {
    FakeRenderer& renderer = FakeRenderer::install(gpu);
    const u64 generation = memory.watch_pages(vram_base, 16);
    const LogCapture log(base::LogLevel::debug);
    memory_fill(gpu, view, vram_base, vram_base + 16, 0, 2);
    CHECK(!memory.pages_unchanged_since(vram_base, 16, generation));
    CHECK(log.has("memory fill: 0x18000000..0x18000010 with 0x00000000 (2-byte pattern)"));

    renderer.failing = true;
    memory_fill(gpu, view, fcram_base, fcram_base + 4, 0xAB000000, 4);
    // Failure does not stop the sequence: the fill is still requested after before_fill has
    // failed, and each of the two failures has its own message.
    CHECK(renderer.calls == Calls{"before_fill 1F000000+10 by 2", "fill 1F000000+10 ending in 00",
                                  "before_fill 14000000+4 by 4", "fill 14000000+4 ending in AB"});
    CHECK(log.has("the GPU could not write back a buffer, out of order"));
    CHECK(log.has("the GPU could not clear a buffer, out of order"));
}

TEST_CASE("the shared pages are not taken for FCRAM, however much of it there is") {
    Memory memory(1);
    const GpuMemoryView view{memory, BareGpu::heap};
    // 0x1EFFFFFF lies 0x0AFFFFFF above the heap's start at 0x14000000, and that same offset is
    // expected from fcram_base.
    CHECK(backing_address(view, 0x1EFFFFFF) == fcram_base + 0x0AFFFFFF);
    CHECK(!direct_view(view, {0x1FF80000, 4}));
}

TEST_CASE_FIXTURE(BareGpu, "each side of a texture copy skips the gaps between its own lines") {
    const Bytes source = counting(200);
    put(heap, source);
    const LogCapture log(base::LogLevel::debug);
    // The low half of a line setting is the line's length and the high half the gap, both in units
    // of 16 bytes. 0x00010002 therefore reads 32 bytes and skips 16, a step of 48; the 100 bytes
    // are three such lines and 4 bytes of a fourth.
    texture_copy(gpu, view, fcram_base, vram_base, 100, 0x00010002, 0x00000003);
    CHECK(log.has("texture copy: 0x20000000 -> 0x18000000 size 0x64"));
    Bytes expected(200);
    for (u32 i = 0; i < 100; ++i) expected[i] = source[i / 32 * 48 + i % 32];
    CHECK(bytes(vram_virtual_base, 200) == expected);

    texture_copy(gpu, view, fcram_base, vram_base + 0x100, 100, 0x00000002, 0x00010002);
    expected.assign(200, 0);
    for (u32 line = 0; line < 3; ++line) std::copy_n(&source[32 * line], 32, &expected[48 * line]);
    CHECK(bytes(vram_virtual_base + 0x100, 200) == expected);

    // A length of zero or a gap of zero makes the input one unbroken run, whatever the other half
    // says, so all three give the picture of the copy before.
    for (const u32 one_piece : {0x00010000, 0x00000000, 0x00000005}) {
        put(vram_virtual_base, Bytes(200));
        texture_copy(gpu, view, fcram_base, vram_base, 96, one_piece, 0x00010002);
        CHECK(bytes(vram_virtual_base, 200) == expected);
    }
    texture_copy(gpu, view, fcram_base, vram_base, 200, 0, 0);
    CHECK(bytes(vram_virtual_base, 200) == source);
    CHECK(gpu.counters.transfers == 6);
}

TEST_CASE_FIXTURE(BareGpu, "overlapping copies behave like moves") {
    const Bytes source = counting(3 * page_size + 5);
    // One byte above the source and one byte below it. A plain forward copy would smear the first
    // byte upwards in the first case, and a backward one would spoil the second.
    for (const u32 destination : {heap + 0x1001, heap + 0xFFF}) {
        put(heap + 0x1000, source);
        dma_copy(gpu, view, heap + 0x1000, destination, static_cast<u32>(source.size()));
        CHECK(bytes(destination, source.size()) == source);
    }
}

TEST_CASE_FIXTURE(BareGpu, "copies first fetch what the renderer has drawn") {
    FakeRenderer& renderer = FakeRenderer::install(gpu);
    renderer.on_write_back = [&](GpuMemoryView&, GuestRange range) {
        // Stands in for drawn pixels: the write-back leaves the low byte of the range's size at
        // its start, so a later read shows which write-back it came from.
        put<u8>(range.address, {u8(range.size)});
    };
    dma_copy(gpu, view, vram_virtual_base, heap, 16);
    texture_copy(gpu, view, vram_base, fcram_base + 16, 100, 0x00010002, 2);
    CHECK(renderer.calls == Calls{"write_back 1F000000+10", "write_back 14000000+10",
                                  "copy 3 of 20 every 30 to every 20", "write_back 1F000000+A4",
                                  "write_back 14000010+64"});
    // The destination's own write-back put 0x64 here. Finding the source's 0xA4 shows that the
    // bytes were moved after both write-backs. 0xA4 is the 100 bytes plus four gaps of 16.
    CHECK(bus_read8(memory, heap + 16) == 0xA4);
}

TEST_CASE_FIXTURE(BareGpu, "a renderer may copy lines that are whole, and then guest memory is left alone") {
    FakeRenderer& renderer = FakeRenderer::install(gpu);
    renderer.takes_copies = true;
    const auto calls_for = [&](u32 size, u32 input_line, u32 output_line) {
        renderer.calls.clear();
        texture_copy(gpu, view, vram_base, fcram_base, size, input_line, output_line);
        return fmt::format("{}", fmt::join(renderer.calls, ", "));
    };
    put(vram_virtual_base, Bytes{1});
    CHECK(calls_for(0x60, 2, 0x00010002) == "copy 3 of 20 every 20 to every 30");
    // An output without gaps is cut to the input's lines: 0x60 bytes in lines of 0x10 make 6, read
    // every 0x30 and written every 0x10.
    CHECK(calls_for(0x60, 0x00020001, 6) == "copy 6 of 10 every 30 to every 10");
    CHECK(calls_for(0x64, 2, 2) == "copy 1 of 60 every 0 to every 0");
    CHECK(calls_for(0x64, 0, 0) == "copy 1 of 64 every 0 to every 0");
    // The source begins with 1, so a zero here means that the processor copied nothing after the
    // renderer accepted.
    CHECK(bytes(heap, 1) == Bytes{0});

    // Lines that do not match stay with the processor.
    CHECK(calls_for(0x60, 0x00010002, 0x00010003) == "write_back 1F000000+90, write_back 14000000+80");
    // 0x50 bytes are two and a half lines of 0x20, so the renderer is not offered the copy.
    CHECK(calls_for(0x50, 0x00010002, 5) == "write_back 1F000000+80, write_back 14000000+50");
    CHECK(bytes(heap, 1) == Bytes{1});
}

TEST_CASE_FIXTURE(BareGpu, "fills and copies of four gigabytes write what is there and end") {
    memory_fill(gpu, view, vram_base, 0xFFFFFFFF, 0x0707, 2);
    CHECK(bytes(vram_virtual_base + vram_size - 1, 1) == Bytes{7});
    dma_copy(gpu, view, vram_virtual_base, heap, 0xFFFFFFFF);
    CHECK(bytes(heap + heap_size - 1, 1) == Bytes{7});
    // There is nothing to compare: the case passes by returning, with a destination 16 bytes below
    // the end of the address space.
    texture_copy(gpu, view, 0, 0xFFFFFFF0, 0xFFFFFFFF, 0xFFFFFFFF, 0xFFFFFFFF);
}

TEST_CASE_FIXTURE(BareGpu, "the gaps of a texture copy do not carry it round the address space") {
    const Bytes line = counting(16);
    put(vram_virtual_base, line);
    // Each line is 1 MiB after the last, so that number 4096 would be the first again.
    texture_copy(gpu, view, vram_base, fcram_base, 4097 * 16, 0x00000001, 0xFFFF0001);
    CHECK(bytes(heap, 16) == line);
    CHECK(memory.unmapped_accesses.total <= max_copy_size >> 20);
}
