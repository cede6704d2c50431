/*
 * Turns one PNG file into a chain of RGBA8 levels held in a single vector. The decoded picture is
 * flipped if asked, halved until it fits the longest side allowed, then halved further down to 1
 * by 1, with each result appended. Levels are kept as offsets and not as pointers, because the
 * vector may move its bytes when it grows.
 */
#include "gpu/pack/picture.h"

#include <algorithm>
#include <array>

#include "base/files.h"
#include "base/image/image.h"

namespace gpu {

namespace {

constexpr size_t pixel_size = 4, alpha = 3;
constexpr u64 max_file_size = 1 << 30;
constexpr base::ImageLimits limits{.max_side = 8192};

base::Result<base::Image> read_png(const std::filesystem::path& path) {
    const auto size = base::size_of_file(path);
    TRY(size);
    if (*size > max_file_size) return base::fail("it is too big");
    const auto bytes = base::read_file(path);
    TRY(bytes);
    return base::decode_png(*bytes, limits);
}

void reverse_rows(base::Image& image) {
    const size_t row_size = image.width * pixel_size;
    const auto row = [&](size_t y) { return image.rgba.data() + y * row_size; };
    for (u32 y = 0; y < image.height / 2; ++y)
        std::swap_ranges(row(y), row(y + 1), row(image.height - 1 - y));
}

void store_mean(const std::array<const u8*, 4>& sources, u8* mean) {
    u32 opacity = 0;
    for (const u8* source : sources) opacity += source[alpha];
    // With equal alphas the weighted mean is the plain one, which needs no division.
    const bool plain = opacity == 0 || opacity == 4 * 255;
    for (size_t channel = 0; channel < alpha; ++channel) {
        u32 sum = 0;
        for (const u8* source : sources) sum += source[channel] * (plain ? 1 : source[alpha]);
        // Adding half the divisor rounds to nearest. One pixel of red 200 and alpha 255 beside
        // three of alpha 0 gives red (51000 + 127) / 255 = 200; its alpha becomes (255 + 2) / 4 =
        // 64.
        mean[channel] = static_cast<u8>(plain ? (sum + 2) / 4 : (sum + opacity / 2) / opacity);
    }
    mean[alpha] = static_cast<u8>((opacity + 2) / 4);
}

} // namespace

PictureLevel downscale_2x2(std::vector<u8>& pixels, PictureLevel level) {
    const PictureLevel half{pixels.size(), std::max(level.width / 2, 1u), std::max(level.height / 2, 1u)};
    pixels.resize(half.offset + size_t{half.width} * half.height * pixel_size);

    const size_t row_size = level.width * pixel_size;
    // A side of 1 pixel has no neighbour, so the step is 0 and the same pixel counts twice. Of an
    // odd side the last column or row is left out: width 5 gives 2.
    const size_t right = level.width > 1 ? pixel_size : 0, below = level.height > 1 ? row_size : 0;
    u8* mean = &pixels[half.offset];
    for (size_t y = 0; y < half.height; ++y) {
        const u8* corner = &pixels[level.offset + 2 * y * row_size];
        for (u32 x = 0; x < half.width; ++x, corner += 2 * right, mean += pixel_size)
            store_mean({corner, corner + right, corner + below, corner + below + right}, mean);
    }
    return half;
}

base::Result<PackPicture> read_pack_png(const std::filesystem::path& path, bool bottom_up, u32 max_side) {
    auto image = read_png(path);
    TRY(image);
    if (bottom_up) reverse_rows(*image);

    std::vector<u8> pixels = std::move(image->rgba);
    PictureLevel level{0, image->width, image->height};
    const auto exceeds = [&](u32 side) { return std::max(level.width, level.height) > side; };
    // A limit of 0 counts as 1, since no side gets below 1 and the loop would not end.
    while (exceeds(std::max(max_side, 1u))) {
        level = downscale_2x2(pixels, level);
        pixels = std::vector<u8>(pixels.begin() + static_cast<ptrdiff_t>(level.offset), pixels.end());
        level.offset = 0;
    }

    // The smaller levels add up to about a third: 1/4 + 1/16 and so on. A long thin picture may
    // need more, and then the vector grows by itself.
    pixels.reserve(pixels.size() + pixels.size() / 3 + 64);
    std::vector<PictureLevel> levels{level};
    while (exceeds(1)) levels.push_back(level = downscale_2x2(pixels, level));
    return PackPicture{std::move(pixels), std::move(levels)};
}

} // namespace gpu
