/*
 * Scales an RGB frame to the picture's size and encodes it, row by row, as RGB565 or YUV 4:2:2.
 * `take_picture` first works out how many bytes are wanted, then has the taps made, which say once
 * for the whole picture where its columns and rows come from. The worker threads read, encode and
 * trim each row on its own. They share the taps and the frame, which stay unchanged meanwhile, and
 * write to separate parts of the result.
 */
#include "core/services/camera/picture.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/round.h"
#include "base/work_pool.h"

namespace core {

namespace {

using base::round_to_byte;
using Effect = CameraContext::Effect;
using Flip = CameraContext::Flip;

using Rgb = std::array<u8, 3>;
constexpr Rgb black{0, 0, 0}, white{255, 255, 255};

/// The two columns (or rows) of the frame between which a column (or row) of the picture lies.
struct Tap {
    size_t first = 0, second = 0;
    /// How much the second one counts.
    f32 weight = 0;
};

/// One for each column (or row) of the picture; nothing where that lies outside the frame.
using Taps = std::vector<std::optional<Tap>>;

// Lays the picture's pixel centres over the frame so that both middles meet; `scale` is the number
// of frame pixels per picture pixel. Four pixels over eight at scale 2 have origin 0, and the
// first lies at 0.5 * 2 - 0.5 = 0.5, halfway between frame pixels 0 and 1.
Taps centered_taps(u32 count, u32 frame_count, f32 scale) {
    const auto size = static_cast<f32>(frame_count);
    const f32 origin = (size - static_cast<f32>(count) * scale) / 2;
    Taps taps(count);
    for (u32 i = 0; i < count; ++i) {
        const f32 place = (static_cast<f32>(i) + 0.5f) * scale + origin - 0.5f;
        // A frame pixel reaches half a pixel to each side of its centre, so the frame spans -0.5
        // to size - 0.5. Four pixels over two at scale 1 lie at -1, 0, 1 and 2: the outer two get
        // no tap and show the background.
        if (place < -0.5f || place > size - 0.5f) continue;
        // Places in the outer half pixel have a neighbour on one side only and take the edge pixel
        // as it is: -0.25 becomes 0.
        const f32 inside = std::clamp(place, 0.0f, size - 1);
        const u32 first = std::min(static_cast<u32>(inside), frame_count - 1);
        taps[i] = Tap{first, std::min(first + 1, frame_count - 1), inside - static_cast<f32>(first)};
    }
    return taps;
}

/// Says where each pixel comes from; `read_row` fetches them.
struct ScaledPicture {
    const CameraFrame* frame = nullptr;
    Taps columns, rows;
    Rgb background = white;
};

ScaledPicture scale_camera_picture(const CameraFrame* frame, u32 width, u32 height) {
    const u64 frame_pixels = frame ? u64{frame->width} * frame->height : 0;
    // Also catches a null frame, before `frame->pixels` is touched, and one with fewer pixels than
    // its size promises. Empty taps keep `read_row` from reading the frame at all.
    if (frame_pixels == 0 || frame->pixels.size() / sizeof(Rgb) < frame_pixels)
        return {nullptr, Taps(width), Taps(height), frame ? white : black};

    const f32 across = static_cast<f32>(frame->width) / static_cast<f32>(width);
    const f32 down = static_cast<f32>(frame->height) / static_cast<f32>(height);
    // The smaller scale covers the picture and cuts the frame, the larger one shows the whole
    // frame with borders. For 640x480 in 400x240 the scales are 1.6 and 2: filling cuts the frame
    // to 384 rows, fitting makes it 320 wide with 40 white columns on each side.
    const f32 scale = frame->fill ? std::min(across, down) : std::max(across, down);
    return {frame, centered_taps(width, frame->width, scale), centered_taps(height, frame->height, scale)};
}

// Reversing the taps mirrors the picture without moving a pixel. It has to happen before the rows
// are read.
void flip(ScaledPicture& picture, Flip how) {
    if (how == Flip::horizontal || how == Flip::both) std::ranges::reverse(picture.columns);
    if (how == Flip::vertical || how == Flip::both) std::ranges::reverse(picture.rows);
}

f32 between(f32 first, f32 second, f32 weight) {
    return first + (second - first) * weight;
}

// Blends each pixel from four of the frame: first across in the upper and the lower row, then down
// between the two results. Pixels without a tap keep the background.
void read_row(const ScaledPicture& picture, size_t y, std::span<Rgb> pixels) {
    std::ranges::fill(pixels, picture.background);
    if (!picture.rows[y]) return;
    const Tap row = *picture.rows[y];
    const u8* upper = picture.frame->pixels.data() + row.first * picture.frame->width * sizeof(Rgb);
    const u8* lower = picture.frame->pixels.data() + row.second * picture.frame->width * sizeof(Rgb);

    for (size_t x = 0; x < pixels.size(); ++x) {
        if (!picture.columns[x]) continue;
        const Tap column = *picture.columns[x];
        for (size_t channel = 0; channel < sizeof(Rgb); ++channel) {
            const size_t left = column.first * sizeof(Rgb) + channel,
                         right = column.second * sizeof(Rgb) + channel;
            const f32 above = between(upper[left], upper[right], column.weight);
            const f32 below = between(lower[left], lower[right], column.weight);
            pixels[x][channel] = round_to_byte(between(above, below, row.weight));
        }
    }
}

struct Yuv {
    f32 y, u, v;
};

// An effect number without a name falls to the default and leaves the colours as they are. In `u`
// and `v`, 128 means no colour, which is why mono sets both to it.
Yuv to_yuv(Rgb pixel, Effect effect) {
    const f32 red = pixel[0], green = pixel[1], blue = pixel[2];
    const f32 y = 0.299f * red + 0.587f * green + 0.114f * blue;
    const f32 u = (blue - y) * 0.564f + 128, v = (red - y) * 0.713f + 128;
    switch (effect) {
    case Effect::mono: return {y, 128, 128};
    case Effect::sepia:
    case Effect::second_sepia: return {y, 114, 144};
    case Effect::negative: return {255 - y, 255 - u, 255 - v};
    case Effect::negative_film: return {255 - y, u, v};
    default: return {y, u, v};
    }
}

Rgb to_rgb(Yuv color) {
    const f32 u = color.u - 128, v = color.v - 128;
    return {round_to_byte(color.y + 1.402f * v), round_to_byte(color.y - 0.344f * u - 0.714f * v),
            round_to_byte(color.y + 1.772f * u)};
}

void encode_rgb565(std::span<const Rgb> pixels, Effect effect, u8* bytes) {
    for (size_t x = 0; x < pixels.size(); ++x) {
        // Without an effect the pixel skips the way through YUV and back, whose rounding could
        // change it.
        const auto [red, green, blue] =
            effect == Effect::none ? pixels[x] : to_rgb(to_yuv(pixels[x], effect));
        // Keeps the top 5, 6 and 5 bits, with red highest: 255, 128, 0 gives 31, 32, 0 and so
        // 0xFC00.
        base::store(bytes + 2 * x, static_cast<u16>(red >> 3 << 11 | green >> 2 << 5 | blue >> 3));
    }
}

/// A last odd pixel makes a pair with itself.
void encode_yuv422(std::span<const Rgb> pixels, Effect effect, u8* bytes) {
    for (size_t x = 0; x < pixels.size(); x += 2) {
        const Yuv left = to_yuv(pixels[x], effect);
        const Yuv right = to_yuv(pixels[std::min(x + 1, pixels.size() - 1)], effect);
        // Two pixels take four bytes: each has its own brightness, and they share the mean of
        // their colours. As `x` is even, the pair at pixel 2 starts at byte 4.
        base::store(bytes + 2 * x, std::array{round_to_byte(left.y), round_to_byte((left.u + right.u) / 2),
                                              round_to_byte(right.y), round_to_byte((left.v + right.v) / 2)});
    }
}

/// The part of the encoded picture that the title gets.
struct Window {
    size_t first_row, rows, first_byte, row_bytes;
};

Window window_of(const CameraContext& context, CameraTrim trim, size_t row_bytes) {
    const auto within = [](i16 edge, u16 size) -> size_t { return std::clamp<i32>(edge, 0, size); };
    const size_t left = within(trim.left, context.width), right = within(trim.right, context.width);
    const size_t top = within(trim.top, context.height), bottom = within(trim.bottom, context.height);
    // An untrimmed port arrives here too, with a trim of zeros, and gets whole rows including the
    // padding of an odd YUV width.
    if (left >= right || top >= bottom) return {0, context.height, 0, row_bytes};
    return {top, bottom - top, 2 * left, 2 * (right - left)};
}

} // namespace

std::vector<u8> take_picture(const CameraFrame* frame, const CameraContext& context, CameraTrim trim,
                             u64 max_bytes) {
    const bool rgb565 = context.format == CameraContext::Format::rgb565;
    // `encode_yuv422` writes four bytes for a last odd pixel too, so a row of 5 pixels needs 12
    // bytes and not 10.
    const size_t row_bytes = 2 * (rgb565 ? context.width : align_up(context.width, 2));
    const Window window = window_of(context, trim, row_bytes);
    std::vector<u8> bytes(std::min<u64>(window.rows * window.row_bytes, max_bytes));
    // Has to come before the divisions below: a width or height of zero gives no bytes, and would
    // otherwise be a divisor.
    if (bytes.empty()) return bytes;

    ScaledPicture picture = scale_camera_picture(frame, context.width, context.height);
    flip(picture, context.flip);

    // Makes just the rows that the limit reaches, the last one perhaps in part: 1000 bytes in rows
    // of 300 take 4 rows, and the fourth copies 100 bytes.
    const size_t rows = align_up(bytes.size(), window.row_bytes) / window.row_bytes;
    base::WorkPool::shared().parallel_for(rows, [&](size_t row) {
        std::vector<Rgb> pixels(context.width);
        std::vector<u8> encoded(row_bytes);
        read_row(picture, window.first_row + row, pixels);
        (rgb565 ? encode_rgb565 : encode_yuv422)(pixels, context.effect, encoded.data());
        const size_t start = row * window.row_bytes;
        std::copy_n(&encoded[window.first_byte], std::min(window.row_bytes, bytes.size() - start),
                    &bytes[start]);
    });
    return bytes;
}

} // namespace core
