/*
 * Resizes pictures in two steps, first blending old rows into one row of floats and then blending
 * its columns into new pixels. `triangle_taps` supplies the weights for both directions. Only the
 * finished pixel is rounded, so no error builds up between the steps.
 */
#include <cmath>
#include <numeric>

#include "base/image/codecs.h"
#include "base/sat.h"

namespace base {
namespace {

/// The neighbouring columns or rows that make one new column or row. The weights add up to 1.
struct Taps {
    size_t first;
    std::vector<f32> weights;
};

// Pixel centres lie at i + 0.5. From 4 to 2, index 0 has its centre at 1 and a reach of 2, so
// pixels 0, 1 and 2 weigh 0.75, 0.75 and 0.25, then 3/7, 3/7 and 1/7 after the division by 1.75.
Taps triangle_taps(u32 index, u32 old_size, u32 new_size) {
    const f64 step = static_cast<f64>(old_size) / new_size;
    // When enlarging, a reach below 1 could miss every old pixel; with at least 1 the nearest
    // weighs 0.5 or more, so the sum is never 0.
    const f64 center = (index + 0.5) * step, reach = std::max(step, 1.0);
    Taps taps{sat<u32>(center - reach + 0.5)};
    const u32 end = std::min(sat<u32>(center + reach + 0.5), old_size);
    for (size_t i = taps.first; i < end; ++i)
        taps.weights.push_back(static_cast<f32>(std::max(1 - std::abs(i + 0.5 - center) / reach, 0.0)));
    const f32 sum = std::accumulate(taps.weights.begin(), taps.weights.end(), 0.0f);
    for (f32& weight : taps.weights) weight /= sum;
    return taps;
}

using Pixel = std::array<f32, 4>;

// `blended` must be as long as a row of the picture: `from` runs straight on from one row into the
// next.
void blend_rows(const Image& image, const Taps& rows, std::vector<Pixel>& blended) {
    std::ranges::fill(blended, Pixel{});
    const u8* from = &image.rgba[rows.first * image.width * 4];
    for (const f32 weight : rows.weights) {
        for (Pixel& sum : blended) {
            const Pixel sample{f32(from[0]), f32(from[1]), f32(from[2]), f32(from[3])};
            for (size_t c = 0; c < 4; ++c) sum[c] += weight * sample[c];
            from += 4;
        }
    }
}

void blend_columns(const std::vector<Pixel>& row, const Taps& columns, u8* to) {
    Pixel sum{};
    for (size_t i = 0; i < columns.weights.size(); ++i)
        for (size_t c = 0; c < 4; ++c) sum[c] += columns.weights[i] * row[columns.first + i][c];
    for (size_t c = 0; c < 4; ++c) to[c] = sat<u8>(sum[c] + 0.5f);
}

} // namespace

Image scale_image(const Image& image, u32 width, u32 height) {
    // The same for each row, so they are worked out once.
    std::vector<Taps> columns;
    for (u32 x = 0; x < width; ++x) columns.push_back(triangle_taps(x, image.width, width));

    Image scaled = blank_image(width, height);
    std::vector<Pixel> row(image.width);
    for (u32 y = 0; y < height; ++y) {
        blend_rows(image, triangle_taps(y, image.height, height), row);
        for (size_t x = 0; x < width; ++x) blend_columns(row, columns[x], row_of(scaled, y) + 4 * x);
    }
    return scaled;
}

Image shrink_to_fit(Image image, u32 max_side) {
    const u64 longest = std::max(image.width, image.height);
    if (longest <= max_side) return image;
    const auto shrunk = [&](u64 side) {
        // Rounds to nearest, but never to 0: 4000x1 with a limit of 1000 gives (1000 + 2000) /
        // 4000 = 0, which becomes 1.
        return std::max(static_cast<u32>((side * max_side + longest / 2) / longest), 1u);
    };
    return scale_image(image, shrunk(image.width), shrunk(image.height));
}

} // namespace base
