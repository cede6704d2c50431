/*
 * Chooses a camera format and turns raw frames into RGB. For the uncompressed encodings,
 * `frame_to_rgb` checks the length once, and `frame_of` then asks a small function for each pixel;
 * JPEG goes to the image decoder instead. The pixel functions index the bytes directly, so the
 * length each one states must cover all it reads, except for the V values that `chroma` looks up.
 */
#include "frontend/devices/camera_formats.h"

#include <algorithm>
#include <cmath>

#include "base/bytes.h"
#include "base/image/image.h"
#include "base/round.h"

namespace frontend {

namespace {

using platform::CameraFormat;
using platform::FrameEncoding;
using Rgb = std::array<u8, 3>;

/// Cameras give the ranges of television: 16 is black and 235 white.
Rgb from_yuv(u8 y, u8 u, u8 v) {
    // 1.164 stretches the 219 steps from 16 to 235 over the whole byte: 235 gives 254.9, so 255.
    // With `u` and `v` at 128 both colour parts are 0 and the pixel is gray. The differences may
    // be negative, as they are taken as `int`.
    const f32 c = 1.164f * static_cast<f32>(y - 16), d = static_cast<f32>(u - 128),
              e = static_cast<f32>(v - 128);
    return {base::round_to_byte(c + 1.596f * e), base::round_to_byte(c - 0.392f * d - 0.813f * e),
            base::round_to_byte(c + 2.017f * d)};
}

/// `pixel` gets the column, the row, and the number of pixels before it.
template <class Pixel> core::CameraFrame frame_of(const CameraFormat& format, Pixel pixel) {
    core::CameraFrame frame{.width = format.width, .height = format.height, .fill = true};
    frame.pixels.resize(sizeof(Rgb) * format.width * format.height);
    u8* const pixels = frame.pixels.data();
    for (size_t y = 0, index = 0; y < format.height; ++y)
        for (size_t x = 0; x < format.width; ++x, ++index)
            base::store<Rgb>(pixels + sizeof(Rgb) * index, pixel(x, y, index));
    return frame;
}

std::optional<core::CameraFrame> decode_jpeg(std::span<const u8> bytes) {
    const auto image = base::decode_image(bytes);
    if (!image) return std::nullopt;
    // The size comes from the decoded image, which need not agree with the camera's format.
    return core::CameraFrame{base::rgb_pixels(*image), image->width, image->height, true};
}

} // namespace

std::optional<CameraFormat> best_format(std::span<const CameraFormat> offered) {
    // `std::ranges::min` must not be given an empty range.
    if (offered.empty()) return std::nullopt;
    return std::ranges::min(offered, {}, [](const CameraFormat& format) {
        // 640x480 has distance 0, 800x600 has 160 + 120 = 280, and 1280x720 has 640 + 240 = 880.
        // The signed type lets smaller sizes give negative differences.
        const i64 distance = std::abs(i64{format.width} - 640) + std::abs(i64{format.height} - 480);
        // Compared from left to right, so the encoding matters only between equal distances, and
        // the rate only after that. Encodings rank in the order of their enum. Of complete equals
        // the first offered wins.
        return std::tuple(distance, format.encoding, std::abs(format.frame_rate() - 30));
    });
}

std::string format_text(const CameraFormat& format) {
    // Indexed by the encoding, so the order must stay that of `FrameEncoding`.
    constexpr const char* names[] = {"YUYV", "NV12", "MJPEG", "RGB", "BGR", "GRAY"};
    return fmt::format("{}x{} {} at {:.0f} frames a second", format.width, format.height,
                       names[static_cast<size_t>(format.encoding)], format.frame_rate());
}

std::optional<core::CameraFrame> frame_to_rgb(const CameraFormat& format, std::span<const u8> bytes) {
    const u64 width = format.width, pixels = width * format.height;
    const auto convert = [&](u64 needed, auto pixel) -> std::optional<core::CameraFrame> {
        if (bytes.size() < std::max(pixels, needed)) return std::nullopt;
        return frame_of(format, pixel);
    };
    // The last pixel of a frame of odd size has no V of its own.
    const auto chroma = [&](size_t at) { return at < bytes.size() ? bytes[at] : u8{128}; };

    switch (format.encoding) {
    case FrameEncoding::yuyv:
        // Two pixels share four bytes, Y U Y V. Pixel 3 has its Y in byte 6, and shares U in byte
        // 5 and V in byte 7 with pixel 2.
        return convert(2 * pixels, [&](size_t, size_t, size_t i) {
            return from_yuv(bytes[2 * i], bytes[i / 2 * 4 + 1], chroma(i / 2 * 4 + 3));
        });
    case FrameEncoding::nv12:
        // A full plane of Y is followed by rows of U and V pairs, each pair for a block of 2 by 2
        // pixels. In a 4x4 frame, the pixel at column 3, row 2 finds U at 16 + 4 + 2 = 22 and V at
        // 23. An odd height is rounded up, so 5 rows need 3 rows of pairs.
        return convert(pixels + width * (align_up(format.height, 2) / 2), [&](size_t x, size_t y, size_t i) {
            const size_t u = pixels + y / 2 * width + x / 2 * 2;
            return from_yuv(bytes[i], bytes[u], chroma(u + 1));
        });
    case FrameEncoding::mjpeg: return decode_jpeg(bytes);
    case FrameEncoding::rgb:
        return convert(3 * pixels, [&](size_t, size_t, size_t i) { return base::load<Rgb>(&bytes[3 * i]); });
    case FrameEncoding::bgr:
        return convert(3 * pixels, [&](size_t, size_t, size_t i) {
            return Rgb{bytes[3 * i + 2], bytes[3 * i + 1], bytes[3 * i]};
        });
    case FrameEncoding::gray:
        return convert(pixels, [&](size_t, size_t, size_t i) { return Rgb{bytes[i], bytes[i], bytes[i]}; });
    }
    return std::nullopt;
}

} // namespace frontend
