/*
 * Picks a decoder by a picture's first bytes, and holds the size check and the allocation that
 * decoders share. `read_image` loads a file and hands its bytes to `decode_image`; `write_png`
 * goes the other way, from pixels through the encoder to a file.
 */
#include "base/image/image.h"

#include "base/bytes.h"
#include "base/files.h"
#include "base/image/codecs.h"

namespace base {
namespace {

/// A file is read whole before its header is looked at. Even uncompressed, a picture within the default
/// limits is smaller than this.
constexpr u64 max_file_size = 1 << 30;

} // namespace

Result<void> check_size(u64 width, u64 height, ImageLimits limits) {
    // The product is reached only when both sides are within `max_side`, a 32-bit number, so it
    // cannot overflow 64 bits.
    if (std::min(width, height) == 0 || std::max(width, height) > limits.max_side ||
        width * height > limits.max_pixels)
        return fail("it is {}x{}", width, height);
    return {};
}

Image blank_image(u32 width, u32 height) {
    // Widening comes first, so that the whole product is computed as `size_t`.
    return {width, height, std::vector<u8>(size_t{width} * height * 4)};
}

Result<Image> decode_image(std::span<const u8> bytes, ImageLimits limits) {
    const std::string_view start = text_of(bytes);
    if (start.starts_with("\x89PNG")) return decode_png(bytes, limits);
    if (start.starts_with("\xFF\xD8")) return decode_jpeg(bytes, limits);
    if (start.starts_with("RIFF")) return decode_webp(bytes, limits);
    if (start.starts_with("BM")) return decode_bmp(bytes, limits);
    return fail("it is no PNG, JPEG, WebP or BMP picture");
}

Result<Image> read_image(const std::filesystem::path& path, ImageLimits limits) {
    const auto size = size_of_file(path);
    TRY(size);
    // Has to come before the read, or a huge file would fill the memory first.
    if (*size > max_file_size) return fail("it is too big");
    const auto bytes = read_file(path);
    TRY(bytes);
    return decode_image(*bytes, limits);
}

Result<void> write_png(const std::filesystem::path& path, std::span<const u8> rgba, u32 width, u32 height) {
    const auto bytes = encode_png(rgba, width, height);
    TRY(bytes);
    // The file is touched only once encoding has succeeded, so a failure there leaves the old one
    // as it was.
    return replace_file(path, *bytes);
}

std::vector<u8> rgb_pixels(const Image& image) {
    std::vector<u8> rgb(image.rgba.size() / 4 * 3);
    for (size_t i = 0; i < image.rgba.size() / 4; ++i) std::memcpy(&rgb[3 * i], &image.rgba[4 * i], 3);
    return rgb;
}

} // namespace base
