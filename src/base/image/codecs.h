// What the files of this folder share. Each decoder asks `check_size` before it allocates for pixels.
#pragma once

#include "base/image/image.h"

namespace base {

Result<void> check_size(u64 width, u64 height, ImageLimits limits);

/// Transparent black.
Image blank_image(u32 width, u32 height);

inline u8* row_of(Image& image, u32 y) {
    return image.rgba.data() + size_t{y} * image.width * 4;
}

Result<Image> decode_jpeg(std::span<const u8> bytes, ImageLimits limits);
Result<Image> decode_webp(std::span<const u8> bytes, ImageLimits limits);
Result<Image> decode_bmp(std::span<const u8> bytes, ImageLimits limits);

} // namespace base
