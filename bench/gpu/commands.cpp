/*
 * Times command list processing and display transfers against plain loops that do the same work
 * one register or one pixel at a time. Both sides of a row use the same bare GPU and memory, the
 * plain one first, and the row gives both rates and their ratio. Lists are built and stored before
 * the clock starts, so only reading and carrying them out is measured.
 */
#include "commands.h"

#include <fmt/format.h>

#include "../timing.h"
#include "gpu/command/command_list.h"
#include "gpu/command/register_writes.h"
#include "gpu/formats/tiling.h"
#include "gpu/transfer/display_transfer.h"
#include "support/bare_gpu.h"

using namespace memory;
using namespace gpu;

namespace {

// A count divided by microseconds is already in millions a second: 96000 pixels in 480
// microseconds are 200 million a second.
void print_row(const char* name, f64 count, f64 plain_microseconds, f64 microseconds) {
    fmt::print("{:<28}{:>7.0f}{:>8.0f} {:>6.1f}x\n", name, count / plain_microseconds, count / microseconds,
               plain_microseconds / microseconds);
}

/// A list that repeats one command of `length` values.
void measure_list(const char* name, u32 id, u32 length, bool consecutive) {
    constexpr u32 repeats = 1000;
    BareGpu bare;
    const std::vector<u32> values(length, 0x3F800000);
    CommandListBuilder list;
    // With consecutive set, value k goes to register id + k; otherwise all values go to id, as the
    // data ports for uniforms and lighting tables take them. The plain loop below must follow the
    // same rule.
    for (u32 i = 0; i < repeats; ++i) list.command(id, values, all_bytes, consecutive);
    const u32 size = list.store(bare.memory, fcram_base);

    const f64 plain = microseconds_of([&] {
        for (u32 i = 0; i < repeats; ++i)
            for (u32 k = 0; k < length; ++k)
                write_register(bare.gpu, bare.view, id + (consecutive ? k : 0), values[k]);
    });
    print_row(name, repeats * length, plain,
              microseconds_of([&] { process_command_list(bare.gpu, bare.view, fcram_base, size); }));
}

constexpr u32 width = 240, height = 400;

// The attribute keeps the compiler from inlining this or specialising it for its caller's
// arguments, so formats and scales remain values known only at run time.
[[gnu::noipa]] void transfer_plainly(const u8* input, u8* output, u32 x_scale, u32 y_scale, ColorFormat from,
                                     ColorFormat to) {
    const u32 samples = x_scale * y_scale;
    for (u32 pixel = 0; pixel < width * height; ++pixel) {
        u32 sums[4] = {};
        for (u32 i = 0; i < samples; ++i) {
            // The input is tiled and width * x_scale pixels wide, the output linear. Two samples
            // lie side by side, at offsets (0,0) and (1,0); four add (0,1) and (1,1).
            const u64 index = tiled_pixel_index(pixel % width * x_scale + i % 2,
                                                pixel / width * y_scale + i / 2, width * x_scale);
            const u32 color = decode_pixel(from, input + index * bytes_per_pixel(from));
            for (u32 channel = 0; channel < 4; ++channel) sums[channel] += bits(color, 8 * channel, 8);
        }
        // Adding half the count rounds to nearest, with halves going up: two samples that sum to 3
        // give (3 + 1) / 2 = 2.
        for (u32& sum : sums) sum = (sum + samples / 2) / samples;
        encode_pixel(to, pack_color(sums[0], sums[1], sums[2], sums[3]),
                     output + pixel * bytes_per_pixel(to));
    }
}

/// Measures transfers into the top screen's framebuffer.
void measure_transfer(const char* name, ColorFormat from, ColorFormat to, u32 downscale) {
    BareGpu bare;
    PhysicalMemory& physical = bare.memory.physical;
    // Downscale 0 keeps the size, 1 halves only the width and 2 halves both. The input grows to
    // match, so every row of the table writes 240 x 400 pixels; for 2 it is 480 x 800.
    const u32 x_scale = downscale > 0 ? 2 : 1, y_scale = downscale > 1 ? 2 : 1;
    const u32 size = height * y_scale << 16 | width * x_scale;
    const u32 flags = downscale << 24 | static_cast<u32>(to) << 12 | static_cast<u32>(from) << 8;
    std::fill_n(physical.host_pointer(vram_base, vram_size), vram_size, 0x5A);

    const f64 plain = microseconds_of([&] {
        transfer_plainly(physical.host_pointer(vram_base, 1), physical.host_pointer(fcram_base, 1), x_scale,
                         y_scale, from, to);
    });
    print_row(name, width * height, plain, microseconds_of([&] {
                  display_transfer(bare.gpu, bare.view, vram_base, fcram_base, size, size, flags);
              }));
}

} // namespace

void bench_commands() {
    fmt::print("{:<28}{:>7}{:>16}\n", "million writes a second", "plain", "from a list");
    measure_list("single registers", 0x100, 1, false);
    measure_list("runs of 16 registers", 0x140, 16, true);
    measure_list("uniforms", reg::vertex_unit + reg::unit::float_uniform_data, 64, false);
    measure_list("lighting tables", reg::lighting_lut_data, 256, false);

    using enum ColorFormat;
    fmt::print("\n{:<28}{:>7}{:>16}\n", "million pixels a second", "plain", "transferred");
    measure_transfer("Rgba8 to Rgb8", Rgba8, Rgb8, 0);
    measure_transfer("halved one way", Rgba8, Rgb8, 1);
    measure_transfer("halved both ways", Rgba8, Rgb8, 2);
    measure_transfer("Rgb565 to Rgb565", Rgb565, Rgb565, 0);
    fmt::print("\n");
}
