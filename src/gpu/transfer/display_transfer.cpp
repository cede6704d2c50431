/*
 * Decodes the size and flag words of a transfer into a `DisplayTransfer`, translates its
 * addresses, and gets it carried out. The renderer has the first try; if it is absent, declines or
 * fails, what it has drawn into either buffer is written back and the pixels are converted in
 * guest memory. For that path the rows that are touched are first narrowed to byte ranges, which
 * decide whether the conversion can work in place or needs copies.
 */
#include "gpu/transfer/display_transfer.h"

#include <algorithm>

#include <fmt/ranges.h>

#include "base/environment.h"
#include "gpu/formats/tiling.h"
#include "gpu/log.h"
#include "gpu/renderer.h"
#include "gpu/transfer/convert_pixels.h"

namespace gpu {

namespace {

namespace flag {
// These are bit numbers for `bit`, not masks.
constexpr unsigned flip = 0;
constexpr unsigned linear_input = 1;
constexpr unsigned crop = 2;
constexpr unsigned same_layout = 5;
} // namespace flag

/// The registers can describe a transfer of 17 GB. This limit is sixteen times the largest buffer that can be
/// drawn into.
constexpr u64 max_touched_bytes = 128 << 20;

/// Fills in everything but the addresses.
DisplayTransfer decode_transfer(u32 input_size, u32 output_size, u32 flags) {
    // A value of 1 halves the width and 2 halves both axes; 0 and 3 leave the size alone.
    const u32 downscale = bits(flags, 24, 2);
    DisplayTransfer transfer{.x_scale = downscale == 1 || downscale == 2 ? 2u : 1u,
                             .y_scale = downscale == 2 ? 2u : 1u,
                             .flip = bit(flags, flag::flip)};
    transfer.input = {.width = bits(input_size, 0, 16),
                      .height = bits(input_size, 16, 16),
                      .format = color_format_from_code(flags >> 8),
                      .tiled = !bit(flags, flag::linear_input)};
    // The layout flag is relative to the input. When set, a tiled input gives a tiled output and a
    // linear one a linear output; when clear, the output has the other layout. The size is divided
    // here, so with both axes halved 480x800 becomes 240x400.
    transfer.output = {.width = bits(output_size, 0, 16) / transfer.x_scale,
                       .height = bits(output_size, 16, 16) / transfer.y_scale,
                       .format = color_format_from_code(flags >> 12),
                       .tiled = bit(flags, flag::same_layout) == transfer.input.tiled};
    // The smaller side limits the work: an input 512 wide, halved to 256, fills only 240 columns
    // of an output that is 240 wide.
    transfer.count_w = std::min(transfer.output.width, transfer.input.width / transfer.x_scale);
    transfer.count_h = std::min(transfer.output.height, transfer.input.height / transfer.y_scale);
    return transfer;
}

/// A flipped and cropped output lands where its last row would be if rows were as wide as the input's.
u32 crop_shift(const DisplayTransfer& transfer, u32 output_size) {
    // The width is read from the size word because `transfer.output.width` is already divided by
    // the downscale. For an input 256 wide, an output 240 wide and 400 rows of `Rgba8`, the shift
    // is 399 * 16 * 4 = 25536 bytes. The test for a height of zero keeps the subtraction below
    // from wrapping.
    const u32 width = bits(output_size, 0, 16);
    if (transfer.output.height == 0 || transfer.input.width <= width) return 0;
    return (transfer.output.height - 1) * (transfer.input.width - width) *
           bytes_per_pixel(transfer.output.format);
}

std::string describe(u32 physical, const TransferBuffer& buffer) {
    // The address is passed separately because the one in `buffer` is virtual by the time this is
    // called.
    return fmt::format("0x{:08X} {}x{} {} {}", physical, buffer.width, buffer.height,
                       color_format_name(buffer.format), buffer.tiled ? "tiled" : "linear");
}

bool is_empty(const DisplayTransfer& transfer) {
    return transfer.count_w == 0 || transfer.count_h == 0;
}

// False means that the caller must do the work in memory. That covers tiled outputs that do not
// consist of whole tiles, flipped ones that are not filled to their full height, and errors, which
// are logged first.
bool transfer_on_renderer(Gpu& gpu, GpuMemoryView& view, const DisplayTransfer& transfer) {
    const TransferBuffer& output = transfer.output;
    if (!gpu.renderer || is_empty(transfer)) return false;
    if (output.tiled && (output.width % tile_size != 0 || output.height % tile_size != 0)) return false;
    if (transfer.flip && transfer.count_h < output.height) return false;

    const auto done = gpu.renderer->transfer(view, transfer);
    if (!done) gpu_log.error("the GPU could not transfer a buffer, {}", done.error());
    return done.value_or(false);
}

/// The part of a buffer that a run of rows lies in.
struct Rows {
    // Bytes from the start of the buffer to the start of `range`.
    u64 offset = 0;
    GuestRange range;
};

// Neither `count` nor the buffer's width may be zero, or the subtractions of one would wrap;
// `is_empty` has ruled that out. Within a tile the rows are interleaved, so a tiled run is widened
// to whole tiles at both ends.
Rows rows_of(const TransferBuffer& buffer, u32 first, u32 count) {
    const u64 pixel_size = bytes_per_pixel(buffer.format);
    const u64 buffer_end = u64{buffer.width} * buffer.height;
    const u32 last = first + count - 1;
    const u32 tile_end = tile_size - 1;
    const u64 begin = pixel_index(buffer, 0, buffer.tiled ? first & ~tile_end : first);
    const u64 end = 1 + (buffer.tiled ? pixel_index(buffer, (buffer.width - 1) | tile_end, last | tile_end)
                                      : pixel_index(buffer, buffer.width - 1, last));
    // Widening to whole tiles can reach past the buffer, hence the limit at its end. For linear
    // `Rgb8`, 240x400, rows 80 to 399 begin at byte 57600 and take up 230400 bytes.
    const u64 size = std::min((std::min(end, buffer_end) - begin) * pixel_size, max_touched_bytes);
    return {begin * pixel_size, {static_cast<u32>(buffer.address + begin * pixel_size), size}};
}

bool overlap(GuestRange a, GuestRange b) {
    // The subtractions are meant to wrap: each asks whether one range starts inside the other, and
    // a start that lies before it becomes a huge number. With 0x100 bytes at 0x1000 and at 0x1080,
    // the second test sees 0x80 and reports an overlap.
    return a.address - b.address < b.size || b.address - a.address < a.size;
}

base::FrameVector<u8> copy_of(const GpuMemoryView& view, GuestRange range) {
    base::FrameVector<u8> bytes(range.size);
    read_guest_bytes(view, range.address, bytes);
    return bytes;
}

/// Works on guest memory itself where it can. It takes copies for a buffer outside VRAM and FCRAM, and for an
/// input that the output overlaps.
void transfer_in_memory(GpuMemoryView& view, const DisplayTransfer& transfer, std::set<u32>* colors) {
    // A flipped output is filled from its last row back, so the rows left over are the first ones.
    const u32 first_output_row = transfer.flip ? transfer.output.height - transfer.count_h : 0;
    const Rows from = rows_of(transfer.input, 0, transfer.count_h * transfer.y_scale);
    const Rows to = rows_of(transfer.output, first_output_row, transfer.count_h);

    base::FrameVector<u8> input_copy;
    auto input = direct_view(view, from.range);
    // `input` then refers to the bytes in `input_copy`, which therefore has to live until the
    // conversion is done.
    if (!input || overlap(from.range, to.range)) input = input_copy = copy_of(view, from.range);

    if (const auto output = direct_view_for_write(view, to.range)) {
        convert_pixels(transfer, *input, *output, to.offset, colors);
        return;
    }
    // The old bytes are read first because the whole range is written back, including pixels that
    // the conversion leaves alone.
    base::FrameVector<u8> output = copy_of(view, to.range);
    convert_pixels(transfer, *input, output, to.offset, colors);
    view.memory.write_bytes(to.range.address, output);
}

void trace_colors(u32 input, const std::set<u32>& colors) {
    // The set is sorted, so the sample shows the lowest values. The minimum keeps the iterator
    // within a set of fewer than five.
    const auto sample_end = std::next(colors.begin(), static_cast<long>(std::min<size_t>(colors.size(), 5)));
    gpu_log.debug("display transfer input 0x{:08X}: {} distinct pixel(s), sample [{:08X}]", input,
                  colors.size(), fmt::join(colors.begin(), sample_end, ", "));
}

} // namespace

void display_transfer(Gpu& gpu, GpuMemoryView& view, u32 input, u32 output, u32 input_size, u32 output_size,
                      u32 flags) {
    DisplayTransfer transfer = decode_transfer(input_size, output_size, flags);
    // The shift is added to the physical address, before it is translated.
    if (transfer.flip && bit(flags, flag::crop)) output += crop_shift(transfer, output_size);
    transfer.input.address = view.to_virtual(input);
    transfer.output.address = view.to_virtual(output);
    const bool debugging = gpu_log.enabled(base::LogLevel::debug);
    if (debugging)
        gpu_log.debug("display transfer: {} -> {} (flags 0x{:08X})", describe(input, transfer.input),
                      describe(output, transfer.output), flags);

    if (!transfer_on_renderer(gpu, view, transfer)) {
        // Four bytes a pixel are assumed whatever the format. This happens for an empty transfer
        // too, which then returns without being counted.
        for (const TransferBuffer& buffer : {transfer.input, transfer.output})
            write_back_region(gpu, view, buffer.address, u64{buffer.width} * buffer.height * 4);
        if (is_empty(transfer)) return;

        std::set<u32> colors;
        const bool tracing = debugging && base::environment_variable("MORVEK_TRACE_PIXELS");
        transfer_in_memory(view, transfer, tracing ? &colors : nullptr);
        if (tracing) trace_colors(input, colors);
    }
    ++gpu.counters.transfers;
}

} // namespace gpu
