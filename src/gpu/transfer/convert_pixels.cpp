#include "gpu/transfer/convert_pixels.h"

#include <algorithm>
#include <utility>

#include <emmintrin.h>

namespace gpu {

namespace {

/// In either layout a pixel's byte offset is a term for its row plus one for its column, which rises with x.
class Columns {
public:
    Columns(const TransferBuffer& of, u32 count)
        : buffer(of), pixel_size(bytes_per_pixel(of.format)), offsets(count) {
        for (u32 x = 0; x < count; ++x) offsets[x] = static_cast<u32>(pixel_index(buffer, x, 0) * pixel_size);
    }

    u64 row_offset(u32 y) const { return pixel_index(buffer, 0, y) * pixel_size; }

    std::span<const u32> all() const { return offsets; }

    /// The offsets of those pixels of a row that lie wholly within `size` bytes.
    std::span<const u32> within(u64 row, u64 size) const {
        const auto fits = [&](u32 offset) { return row + offset + pixel_size <= size; };
        return {offsets.begin(), fits(offsets.back())
                                     ? offsets.end()
                                     : std::partition_point(offsets.begin(), offsets.end(), fits)};
    }

private:
    const TransferBuffer& buffer;
    u32 pixel_size;
    std::vector<u32> offsets;
};

/// Calls `work` with the format as a constant, so that its loop is compiled for each.
void with_format(ColorFormat format, auto work) {
    using enum ColorFormat;
    switch (format) {
    case Rgba8: return work(std::integral_constant<ColorFormat, Rgba8>{});
    case Rgb8: return work(std::integral_constant<ColorFormat, Rgb8>{});
    case Rgb565: return work(std::integral_constant<ColorFormat, Rgb565>{});
    case Rgb5A1: return work(std::integral_constant<ColorFormat, Rgb5A1>{});
    case Rgba4: return work(std::integral_constant<ColorFormat, Rgba4>{});
    }
}

using Line = std::vector<u32>;

void decode_line(ColorFormat format, std::span<const u8> bytes, const Columns& columns, u32 y, Line& line) {
    const u64 row = columns.row_offset(y);
    const auto offsets = columns.within(row, bytes.size());
    line.resize(offsets.size());
    with_format(format, [&](auto constant) {
        u32* color = line.data();
        const u8* start = offsets.empty() ? nullptr : &bytes[row];
        for (const u32 offset : offsets) *color++ = decode_pixel(constant, start + offset);
    });
}

void encode_line(ColorFormat format, const Line& line, u8* row, std::span<const u32> offsets) {
    with_format(format, [&](auto constant) {
        const u32* color = line.data();
        u8* const start = row;
        for (const u32 offset : offsets.first(line.size())) encode_pixel(constant, *color++, start + offset);
    });
}

/// Four channels side by side with sixteen bits each, so that one addition sums them all.
class ChannelSums {
public:
    void add(u32 color) {
        sums += (color & 0x00FF00FF) | u64{color & 0xFF00FF00} << 24;
        ++count;
    }

    /// Rounded to the nearest.
    u32 mean() const {
        const u64 rounded = sums + count / 2 * 0x0001'0001'0001'0001;
        if (count == 3)
            return pack_color(third(rounded, 0), third(rounded, 32), third(rounded, 16), third(rounded, 48));
        const u64 means = rounded >> count / 2 & 0x00FF'00FF'00FF'00FF;
        return static_cast<u32>(means | means >> 24);
    }

private:
    static u32 third(u64 channels, unsigned low) { return static_cast<u16>(channels >> low) / 3u; }

    u64 sums = 0;
    u64 count = 0; ///< 1 to 4
};

/// Halves a line: each new pixel is the mean of two in `upper` and of the two below them. `lower` is never
/// the longer one.
void halve_line(Line& upper, const Line& lower) {
    const size_t count = (upper.size() + 1) / 2;
    for (size_t x = 0; x < count; ++x) {
        ChannelSums sums;
        for (const Line* line : {&std::as_const(upper), &lower}) {
            if (2 * x < line->size()) sums.add((*line)[2 * x]);
            if (2 * x + 1 < line->size()) sums.add((*line)[2 * x + 1]);
        }
        upper[x] = sums.mean();
    }
    upper.resize(count);
}

/// For the usual way to smooth a frame's edges, from tiled `Rgba8`. In Z order the two or four pixels that
/// make one lie next to each other, so one load fetches them.
template <u32 y_scale> void halve_tiled_rgba8(const u8* row, std::span<const u32> offsets, Line& line) {
    const __m128i zero = _mm_setzero_si128();
    line.resize(offsets.size() / 2);
    const u32* offset = offsets.data();
    for (u32& color : line) {
        const auto* pixels = reinterpret_cast<const __m128i_u*>(row + *offset);
        const __m128i samples = y_scale == 2 ? _mm_loadu_si128(pixels) : _mm_loadl_epi64(pixels);
        const __m128i pairs =
            _mm_add_epi16(_mm_unpacklo_epi8(samples, zero), _mm_unpackhi_epi8(samples, zero));
        const __m128i sums = _mm_add_epi16(pairs, _mm_srli_si128(pairs, 8));
        const __m128i means = _mm_srli_epi16(_mm_add_epi16(sums, _mm_set1_epi16(y_scale)), y_scale);
        color = __builtin_bswap32(static_cast<u32>(_mm_cvtsi128_si32(_mm_packus_epi16(means, zero))));
        offset += 2;
    }
}

/// Gives the input a line at a time, decoded and scaled down.
class LineReader {
public:
    LineReader(const DisplayTransfer& request, std::span<const u8> input)
        : transfer(request), bytes(input), columns(request.input, request.count_w * request.x_scale) {}

    /// The line is shorter than `count_w` where the input ends.
    Line& read(u32 output_y) {
        const u32 y = output_y * transfer.y_scale;
        if (halves_quickly(y)) {
            const auto halve = transfer.y_scale == 2 ? halve_tiled_rgba8<2> : halve_tiled_rgba8<1>;
            halve(&bytes[columns.row_offset(y)], columns.all(), line);
            return line;
        }
        decode_line(transfer.input.format, bytes, columns, y, line);
        if (transfer.y_scale == 2) decode_line(transfer.input.format, bytes, columns, y + 1, line_below);
        if (transfer.x_scale == 2) halve_line(line, line_below);
        return line;
    }

private:
    bool halves_quickly(u32 y) const {
        if (transfer.x_scale != 2 || !transfer.input.tiled || transfer.input.format != ColorFormat::Rgba8)
            return false;
        const u64 last_row = columns.row_offset(y + transfer.y_scale - 1);
        return columns.within(last_row, bytes.size()).size() == columns.all().size();
    }

    const DisplayTransfer& transfer;
    std::span<const u8> bytes;
    Columns columns;
    Line line, line_below;
};

} // namespace

void convert_pixels(const DisplayTransfer& transfer, std::span<const u8> input, std::span<u8> output,
                    u64 output_offset, std::set<u32>* colors) {
    LineReader reader(transfer, input);
    const Columns to(transfer.output, transfer.count_w);
    for (u32 y = 0; y < transfer.count_h; ++y) {
        const u64 row = to.row_offset(transfer.flip ? transfer.output.height - 1 - y : y) - output_offset;
        const auto offsets = to.within(row, output.size());
        if (offsets.empty()) continue;

        Line& line = reader.read(y);
        line.resize(std::min(line.size(), offsets.size()));
        encode_line(transfer.output.format, line, &output[row], offsets);
        if (colors) colors->insert(line.begin(), line.end());
    }
}

} // namespace gpu
