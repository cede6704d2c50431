/*
 * Checks display_transfer, which copies a picture between two buffers while changing its layout,
 * format, size or orientation. Expected bytes are either worked out by hand or come from
 * model_transfer, a slow model that moves one pixel at a time through Picture::pixel on a plain
 * byte vector. Calls within a case share the fixture's gpu and memory, so counters add up and
 * earlier output stays until it is overwritten. Other cases cover watched pages, the choice
 * between renderer and memory, and sizes far beyond what memory holds.
 */
#include <doctest/doctest.h>

#include <random>

#include "gpu/transfer/display_transfer.h"
#include "support/bare_gpu.h"
#include "support/fake_renderer.h"
#include "support/log_capture.h"
#include "support/sandbox.h"

using namespace memory;
using namespace gpu;

namespace {

using Bytes = std::vector<u8>;
using Calls = std::vector<std::string>;

// The height takes the upper half: 16 by 8 becomes 0x00080010.
constexpr u32 size_word(u32 width, u32 height) {
    return height << 16 | width;
}

/// One buffer of a transfer, for the plain model below.
struct Picture {
    u8* pixel(u32 x, u32 y) const {
        u32 index = width * y + x;
        if (tiled) {
            // Only whole tiles count towards a row, so with a width of 12 the pixels (8, 0) and
            // (0, 8) share index 64.
            index = (width / 8 * (y / 8) + x / 8) * 64;
            // Within a tile the bits of x take the even places and those of y the odd ones: (2, 1)
            // gives 4 + 2 = 6.
            for (u32 i = 0; i < 3; ++i) index += bit(x, i) << 2 * i | bit(y, i) << (2 * i + 1);
        }
        // A partial tile can reach past the end: in a tiled picture of 12 by 8, (8, 4) has index
        // 64 + 32 = 96, which is no longer below 96.
        return index < width * height ? bytes + index * bytes_per_pixel(format) : nullptr;
    }

    u8* bytes;
    u32 width, height;
    ColorFormat format;
    bool tiled;
};

/// A pixel at a time, from a copy of the input.
void model_transfer(Bytes& memory, u32 input, u32 output, u32 input_size, u32 output_size, u32 flags) {
    // Code 1 halves the width, 2 halves both sides, and 0 and 3 keep the size.
    const u32 x_scale = std::array{1, 2, 2, 1}[bits(flags, 24, 2)],
              y_scale = std::array{1, 1, 2, 1}[bits(flags, 24, 2)];
    // Input and output may overlap, and samples must not see pixels that this transfer has already
    // written.
    Bytes before = memory;
    const Picture from{&before[input], input_size & 0xFFFF, input_size >> 16,
                       color_format_from_code(flags >> 8), !bit(flags, 1)};
    // The output has the opposite layout of the input unless bit 5 is set, which makes both the
    // same.
    Picture to{&memory[output], (output_size & 0xFFFF) / x_scale, (output_size >> 16) / y_scale,
               color_format_from_code(flags >> 12), bit(flags, 5) != bit(flags, 1)};
    const i32 cropped = i32(from.width) - i32(output_size & 0xFFFF);
    // The start moves on by the cropped pixels once for each row but the last: 16 cut to 8 over 8
    // rows moves it by 7 * 8 = 56 pixels. Testing the height keeps to.height - 1 from wrapping at
    // zero.
    if ((flags & 5) == 5 && cropped > 0 && to.height > 0)
        to.bytes += (to.height - 1) * cropped * bytes_per_pixel(to.format);

    for (u32 y = 0; y < std::min(to.height, from.height / y_scale); ++y) {
        for (u32 x = 0; x < std::min(to.width, from.width / x_scale); ++x) {
            u32 sums[4] = {}, count = 0;
            for (u32 i = 0; i < x_scale * y_scale; ++i) {
                const u8* sample = from.pixel(x * x_scale + i % 2, y * y_scale + i / 2);
                if (!sample) continue;
                for (u32 channel = 0; channel < 4; ++channel)
                    sums[channel] += bits(decode_pixel(from.format, sample), 8 * channel, 8);
                ++count;
            }
            // Flipping counts from the last output row, so a shorter input leaves the first output
            // rows untouched.
            u8* target = to.pixel(x, bit(flags, 0) ? to.height - 1 - y : y);
            // Adding half the count rounds to nearest. Samples outside the input are not counted,
            // so this may only be called once count is known not to be zero.
            const auto mean = [&](u32 channel) { return (sums[channel] + count / 2) / count; };
            if (target && count != 0)
                encode_pixel(to.format, pack_color(mean(0), mean(1), mean(2), mean(3)), target);
        }
    }
}

} // namespace

TEST_CASE_FIXTURE(BareGpu, "a drawn frame becomes a framebuffer") {
    // The pixels (2, 1) and (3, 1) of the second tile, averaged and flipped to (5, 6).
    put<u32>(vram_virtual_base + 4 * (64 + 6), {0x102030FF, 0x21304000});
    const ScopedVariable trace("MORVEK_TRACE_PIXELS", "");
    const LogCapture log(base::LogLevel::debug);
    display_transfer(gpu, view, vram_base, fcram_base, size_word(16, 8), size_word(16, 8), 0x01001001);

    Bytes expected(8 * 8 * 3);
    // Red is (0x10 + 0x21 + 1) / 2 = 0x19, green 0x28 and blue 0x38, stored with blue first.
    std::copy_n("\x38\x28\x19", 3, &expected[3 * (8 * 6 + 5)]);
    CHECK(bytes(heap, expected.size()) == expected);
    CHECK(log.has(
        "display transfer: 0x18000000 16x8 Rgba8 tiled -> 0x20000000 8x8 Rgb8 linear (flags 0x01001001)"));
    CHECK(log.has("display transfer input 0x18000000: 2 distinct pixel(s), sample [00000000, 80382819]"));
}

TEST_CASE_FIXTURE(BareGpu, "transfers of every layout, format, scale and odd size equal a plain model") {
    std::mt19937 random(4);
    const auto below = [&](u32 end) { return static_cast<u32>(random() % end); };
    constexpr u32 area = 0x6000, mirror = 0x09000000;
    memory.map_physical(mirror, fcram_base, area, permission::read_write, MemoryState::Mirror);
    Bytes noise(area);
    for (u8& byte : noise) byte = static_cast<u8>(random());

    for (u32 round = 0; round < 4000; ++round) {
        // Odd rounds take sides from 0 to 33, so empty buffers and partial tiles occur; even
        // rounds take whole tiles from 8 to 32.
        const auto side = [&] { return round % 2 ? below(34) : 8 * (1 + below(4)); };
        const u32 input_size = size_word(side(), side()),
                  output_size = below(2) ? input_size : size_word(side(), side());
        const u32 flags = static_cast<u32>(random()) & (below(3) ? ~0u : ~0x702u);
        // At 0x2000 the output lies behind the largest input of 33 * 33 * 4 = 4356 bytes; below 64
        // the two overlap.
        const u32 output = below(4) ? 0x2000 : below(64);
        const u32 base = below(4) ? fcram_base : mirror;

        Bytes expected = noise;
        model_transfer(expected, 0, output, input_size, output_size, flags);
        put(heap, noise);
        display_transfer(gpu, view, base, base + output, input_size, output_size, flags);
        INFO(fmt::format("{:08X} to {:08X}, flags {:08X}", input_size, output_size, flags));
        REQUIRE(bytes(heap, area) == expected);
    }
}

TEST_CASE_FIXTURE(BareGpu, "a transfer drops the caches of what it writes; an empty one does not count") {
    const u64 generation = memory.watch_pages(fcram_base, 4);
    // An output width of zero must leave both the counter and the watched page alone.
    display_transfer(gpu, view, vram_base, fcram_base, size_word(8, 8), size_word(0, 8), 0);
    CHECK(gpu.counters.transfers == 0);
    CHECK(memory.pages_unchanged_since(fcram_base, 4, generation));
    display_transfer(gpu, view, vram_base, fcram_base, size_word(8, 8), size_word(8, 8), 0);
    CHECK(gpu.counters.transfers == 1);
    CHECK(!memory.pages_unchanged_since(fcram_base, 4, generation));
}

TEST_CASE_FIXTURE(BareGpu, "the renderer is asked first, and memory is used when it cannot help") {
    FakeRenderer& renderer = FakeRenderer::install(gpu);
    put<u8>(vram_virtual_base, Bytes(256, 1));
    const auto calls_for = [&](u32 output_size, u32 flags) {
        renderer.calls.clear();
        put<u8>(heap, Bytes(512));
        display_transfer(gpu, view, vram_base, fcram_base, size_word(8, 8), output_size, flags);
        // A single call means the renderer took the transfer, and then the heap must still be
        // zero; otherwise the ones from VRAM must have arrived.
        CHECK((bytes(heap, 512) == Bytes(512)) == (renderer.calls.size() == 1));
        return renderer.calls;
    };
    const std::string offered = "transfer 1F000000 to 14000000, 8x8", read = "write_back 1F000000+100";
    CHECK(calls_for(size_word(8, 8), 1) == Calls{offered});
    // Nine rows of 8 pixels are 0x120 bytes. The renderer is not offered this size, only told to
    // write back both ranges before memory is used.
    CHECK(calls_for(size_word(8, 9), 1) == Calls{read, "write_back 14000000+120"});
    CHECK(calls_for(size_word(9, 8), 0x20) == Calls{read, "write_back 14000000+120"});

    const LogCapture log;
    renderer.takes_transfers = false;
    CHECK(calls_for(size_word(8, 8), 0) == Calls{offered, read, "write_back 14000000+100"});
    // Declining is an ordinary answer and logs nothing, unlike the failure below.
    CHECK(log.messages().empty());
    renderer.failing = true;
    CHECK(calls_for(size_word(8, 8), 0).size() == 3);
    CHECK(log.has("the GPU could not transfer a buffer, out of order"));
    CHECK(gpu.counters.transfers == 5);
}

TEST_CASE_FIXTURE(BareGpu, "a transfer of 65535 by 65535 pixels does what fits into memory") {
    put<u32>(vram_virtual_base, {0x11223344});
    display_transfer(gpu, view, vram_base, fcram_base, ~0u, ~0u, 0);
    CHECK(bus_read32(memory, heap) == 0x11223344);
    // Flipping, cropping and scaling at this size take byte offsets beyond 32 bits; the call only
    // has to return.
    display_transfer(gpu, view, vram_base, fcram_base, ~0u, ~0u, 0x02000025);
}
