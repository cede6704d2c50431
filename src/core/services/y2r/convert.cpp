// The converter's work: the whole input is gathered into three planes, which become RGB in strips of 8 lines.
// So the output may lie over the input.
#include <algorithm>

#include "base/bytes.h"
#include "base/log/log.h"
#include "core/gpu_view.h"
#include "core/services/y2r/y2r.h"
#include "gpu/formats/tiling.h"

#include "core/system.h"

namespace core {

namespace {

constexpr base::Log logger{"morvek_core::services::y2r"};

using gpu::tile_size;
using Input = Y2rParams::Input;
using Output = Y2rParams::Output;

/// Where the `size` bytes of one transfer lie: in runs of `unit`, whose starts are `stride` apart.
struct Runs {
    u32 address = 0;
    u64 size = 0, unit = 1, stride = 1;

    /// The distance from the first byte to the end of the last, gaps included.
    u64 extent() const { return size == 0 ? 0 : (size - 1) / unit * stride + std::min(unit, size); }

    /// Calls `copy(address, bytes)` for each piece of `bytes`, which begin `offset` bytes into the transfer.
    template <class Copy> void for_pieces(u64 offset, std::span<u8> bytes, Copy copy) const {
        if (unit == stride) return copy(static_cast<u32>(address + offset), bytes);
        for (u64 run = offset / unit, skipped = offset % unit; !bytes.empty(); ++run, skipped = 0) {
            const size_t count = std::min<u64>(unit - skipped, bytes.size());
            copy(static_cast<u32>(address + run * stride + skipped), bytes.first(count));
            bytes = bytes.subspan(count);
        }
    }
};

/// A unit that is too small still gives a whole sample, but moves on only as far as the title said.
Runs input_runs(Y2rTransfer transfer, u64 samples, u32 sample_size) {
    return {transfer.address, samples * sample_size, std::max<u64>(transfer.transfer_unit, sample_size),
            u64{transfer.transfer_unit} + transfer.gap};
}

Runs output_runs(Y2rTransfer transfer, u64 size) {
    const u64 unit = std::max<u64>(transfer.transfer_unit, 1);
    return {transfer.address, size, unit, unit + transfer.gap};
}

/// The conversion that the parameters ask for. The transfers that the input format does not use are empty.
struct Conversion {
    u32 width = 0, height = 0;
    u32 sample_size = 1, pixel_size = 0;
    u32 lines_per_chroma_line = 1;
    Runs y, u, v, yuyv, output;
};

Conversion conversion_of(const Y2rParams& params) {
    const Input input = params.input_format;
    const Output output = params.output_format;
    Conversion job{
        .width = bits(params.input_line_width, 0, 16),
        .height = bits(params.input_lines, 0, 16),
        .sample_size = input == Input::wide_planes_422 || input == Input::wide_planes_420 ? 2u : 1u,
        .pixel_size = output == Output::rgb32   ? 4u
                      : output == Output::rgb24 ? 3u
                                                : 2u,
        .lines_per_chroma_line = input == Input::planes_420 || input == Input::wide_planes_420 ? 2u : 1u,
    };
    const u64 pixels = u64{job.width} * job.height;
    const u64 chroma_lines = align_up(job.height, job.lines_per_chroma_line) / job.lines_per_chroma_line;
    if (input >= Input::yuyv) {
        job.yuyv = input_runs(params.sending_yuyv, 2 * pixels, 1);
    } else {
        job.y = input_runs(params.sending_y, pixels, job.sample_size);
        job.u = input_runs(params.sending_u, job.width / 2 * chroma_lines, job.sample_size);
        job.v = input_runs(params.sending_v, job.width / 2 * chroma_lines, job.sample_size);
    }
    job.output = output_runs(params.receiving, pixels * job.pixel_size);
    return job;
}

bool is_possible(const Conversion& job, u64 memory_size) {
    const auto fits = [&](const Runs& runs) { return std::max(runs.size, runs.extent()) <= memory_size; };
    return job.width != 0 && job.height != 0 && job.width % tile_size == 0 &&
           std::ranges::all_of(std::array{job.y, job.u, job.v, job.yuyv, job.output}, fits);
}

std::vector<u8> every_nth(std::span<const u8> bytes, size_t first, size_t step) {
    std::vector<u8> picked(bytes.size() / step);
    for (size_t i = 0; i < picked.size(); ++i) picked[i] = bytes[first + i * step];
    return picked;
}

/// Of a sample of two bytes only the low one counts.
std::vector<u8> read_samples(System& system, const Runs& runs, u32 sample_size) {
    std::vector<u8> bytes(runs.size);
    write_back_drawn(system, runs.address, runs.extent());
    runs.for_pieces(0, bytes,
                    [&](u32 address, std::span<u8> piece) { system.memory.read_bytes(address, piece); });
    if (sample_size == 1) return bytes;
    return every_nth(bytes, 0, sample_size);
}

struct Planes {
    std::vector<u8> y, u, v;
};

Planes y2r_read_input(System& system, const Conversion& job) {
    if (job.yuyv.size == 0) {
        return {read_samples(system, job.y, job.sample_size), read_samples(system, job.u, job.sample_size),
                read_samples(system, job.v, job.sample_size)};
    }
    const std::vector<u8> yuyv = read_samples(system, job.yuyv, 1);
    return {every_nth(yuyv, 0, 2), every_nth(yuyv, 1, 4), every_nth(yuyv, 3, 4)};
}

/// One line of one tile, as RGB32. Loops of this fixed length become vector instructions.
using Segment = std::array<u32, tile_size>;

class ColorMatrix {
public:
    ColorMatrix(const Y2rCoefficients& coefficients, u32 alpha) : alpha_byte(bits(alpha, 0, 8)) {
        std::ranges::transform(coefficients, c.begin(), [](i32 value) { return static_cast<i16>(value); });
    }

    Segment operator()(const u8* luma, const u8* us, const u8* vs) const {
        std::array<i16, tile_size> y, u, v;
#pragma GCC unroll 8
        for (u32 x = 0; x < tile_size; ++x) y[x] = luma[x], u[x] = us[x / 2], v[x] = vs[x / 2];

        Segment pixels;
        for (u32 x = 0; x < tile_size; ++x) {
            const u32 red = channel(c[0] * y[x] + c[1] * v[x], c[5]);
            const u32 green = channel(c[0] * y[x] - c[3] * u[x] - c[2] * v[x], c[6]);
            const u32 blue = channel(c[0] * y[x] + c[4] * u[x], c[7]);
            pixels[x] = red << 24 | green << 16 | blue << 8 | alpha_byte;
        }
        return pixels;
    }

private:
    static u32 channel(i32 sum, i32 offset) {
        return std::clamp((sum + 8 * offset + 192) >> 8, 0, 255);
    }

    std::array<i16, 8> c;
    u32 alpha_byte;
};

/// Where the pixels of a strip go in its output.
struct StripLayout {
    StripLayout(const Y2rParams& params, u32 width) {
        const u32 rotation = bits(params.rotation, 0, 2), last = tile_size - 1;
        const bool stands = rotation % 2 == 1;
        tiles_backwards = rotation >= 2;
        in_lines = rotation == 0 && !params.block_alignment;
        tile_distance = stands || params.block_alignment ? gpu::tile_pixels : tile_size;
        for (u32 y = 0; y < tile_size; ++y) {
            for (u32 x = 0; x < tile_size; ++x) {
                const std::pair<u32, u32> turned[] = {
                    {x, y}, {last - y, x}, {last - x, last - y}, {y, last - x}};
                const auto [to_x, to_y] = turned[rotation];
                places[y][x] = params.block_alignment ? gpu::index_in_tile(to_x, to_y)
                                                      : to_y * (stands ? tile_size : width) + to_x;
            }
        }
    }

    bool tiles_backwards, in_lines;
    u32 tile_distance;
    /// `places[line][column]` says where that pixel of an input tile goes, counted from the output tile's
    /// start.
    std::array<std::array<u32, tile_size>, tile_size> places;
};

/// Converts up to 8 lines, from `top` on, and puts their pixels in the output's order.
void convert_strip(const Planes& planes, const Conversion& job, const Y2rParams& params,
                   const StripLayout& layout, u32 top, std::span<u32> strip) {
    const ColorMatrix to_rgb(params.coefficients, params.alpha);
    const size_t width = job.width, lines = std::min(tile_size, job.height - top);
    if (lines < tile_size) std::ranges::fill(strip, 0);

    for (u32 line = 0; line < lines; ++line) {
        const size_t chroma_start = (top + line) / job.lines_per_chroma_line * (width / 2);
        const u8 *y = &planes.y[(top + line) * width], *u = &planes.u[chroma_start],
                 *v = &planes.v[chroma_start];
        for (size_t x = 0; x < width; x += tile_size) {
            const Segment pixels = to_rgb(y + x, u + x / 2, v + x / 2);
            if (layout.in_lines) {
                std::ranges::copy(pixels, &strip[line * width + x]);
                continue;
            }
            const size_t tile =
                layout.tiles_backwards ? width / tile_size - 1 - x / tile_size : x / tile_size;
            u32* const in_tile = &strip[tile * layout.tile_distance];
            const auto& places = layout.places[line];
#pragma GCC unroll 8
            for (u32 i = 0; i < tile_size; ++i) in_tile[places[i]] = pixels[i];
        }
    }
}

/// Replaces the strip's pixels by what `pack` makes of them, which takes no more bytes than they do.
template <class Pack> void pack_in_place(std::span<u32> strip, Pack pack) {
    using Packed = std::array<decltype(pack(0)), tile_size>;
    u8* bytes = reinterpret_cast<u8*>(strip.data());
    for (size_t at = 0; at < strip.size(); at += tile_size, bytes += sizeof(Packed)) {
        Packed packed;
        for (u32 i = 0; i < tile_size; ++i) packed[i] = pack(strip[at + i]);
        base::store(bytes, packed);
    }
}

void pack_strip(std::span<u32> strip, Output format) {
    switch (format) {
    case Output::rgb32: return;
    case Output::rgb24:
        return pack_in_place(strip, [](u32 pixel) {
            return std::array{static_cast<u8>(pixel >> 8), static_cast<u8>(pixel >> 16),
                              static_cast<u8>(pixel >> 24)};
        });
    case Output::rgb5551:
        return pack_in_place(strip, [](u32 pixel) {
            return static_cast<u16>(bits(pixel, 27, 5) << 11 | bits(pixel, 19, 5) << 6 |
                                    bits(pixel, 11, 5) << 1 | bits(pixel, 7, 1));
        });
    default:
        return pack_in_place(strip, [](u32 pixel) {
            return static_cast<u16>(bits(pixel, 27, 5) << 11 | bits(pixel, 18, 6) << 5 | bits(pixel, 11, 5));
        });
    }
}

} // namespace

void y2r_convert(System& system) {
    const Y2rParams& params = system.y2r;
    const Conversion job = conversion_of(params);
    if (!is_possible(job, system.memory.physical.fcram.size()))
        return logger.warn("y2r: nothing to convert, {}x{}", job.width, job.height);

    const Planes planes = y2r_read_input(system, job);
    write_back_drawn(system, job.output.address, job.output.extent());

    const StripLayout layout(params, job.width);
    const u64 line_size = u64{job.width} * job.pixel_size;
    std::vector<u32> strip(job.width * tile_size);
    for (u32 top = 0; top < job.height; top += tile_size) {
        convert_strip(planes, job, params, layout, top, strip);
        pack_strip(strip, params.output_format);
        const std::span bytes(reinterpret_cast<u8*>(strip.data()),
                              std::min(tile_size, job.height - top) * line_size);
        job.output.for_pieces(top * line_size, bytes, [&](u32 address, std::span<u8> piece) {
            system.memory.write_bytes(address, piece);
        });
    }
}

} // namespace core
