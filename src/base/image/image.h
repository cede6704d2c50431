// Pictures from outside and for outside: PNG, JPEG, WebP and BMP are read, PNG is written. Any thread may
// call. An error is the reason alone: the caller's sentence names the file.
#pragma once

#include <filesystem>
#include <span>
#include <vector>

#include "base/result.h"

namespace base {

struct Image {
    u32 width = 0;
    u32 height = 0;
    /// Red, green, blue and alpha, a byte each and not premultiplied; the top row first, without padding.
    std::vector<u8> rgba;

    bool operator==(const Image&) const = default;
};

/// A picture beyond these, or with a side of 0, is refused from its header: "it is 8193x1".
struct ImageLimits {
    u32 max_side = 16'384;
    u64 max_pixels = 100'000'000;
};

/// The first bytes tell the format. Of an animation this gives the first frame, of 16-bit samples the high
/// byte. A JPEG may lack its Huffman tables, as a camera's frames do.
Result<Image> decode_image(std::span<const u8> bytes, ImageLimits limits = {});
Result<Image> read_image(const std::filesystem::path& path, ImageLimits limits = {});

/// Reads a PNG file and no other format.
Result<Image> decode_png(std::span<const u8> bytes, ImageLimits limits = {});

/// Pixels as an `Image` holds them.
Result<std::vector<u8>> encode_png(std::span<const u8> rgba, u32 width, u32 height);
Result<void> write_png(const std::filesystem::path& path, std::span<const u8> rgba, u32 width, u32 height);

/// Resamples with a triangle filter that widens as the picture shrinks. Each channel is filtered by itself.
/// No side, old or new, may be 0.
Image scale_image(const Image& image, u32 width, u32 height);

/// Scales a picture down, in its proportions, until no side is longer than `max_side`. A smaller one stays.
Image shrink_to_fit(Image image, u32 max_side);

/// Three bytes a pixel: alpha is dropped.
std::vector<u8> rgb_pixels(const Image& image);

} // namespace base
