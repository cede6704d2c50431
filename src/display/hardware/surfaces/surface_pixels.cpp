/*
 * Converts between the bytes of guest rows, linear or tiled, and the planes that are copied to or
 * from a GPU image. Both directions go through for_each_pixel, which pairs a running plane index
 * with a byte offset, so the flip and the tiling are worked out in one place. The format or depth
 * size becomes a template argument before the loop starts. Color uses the plane index as it is,
 * while depth maps it to a square of pixels and keeps stencil in a plane of its own. No state is
 * kept between calls.
 */
#include "display/hardware/surfaces/surface_pixels.h"

#include "base/sat.h"
#include "gpu/formats/tiling.h"

namespace display {

namespace {

using gpu::ColorFormat;

constexpr u32 max_depth = 0xFFFFFF;
constexpr u32 max_depth16 = 0xFFFF;

/// Calls `visit(index in the planes at scale 1, byte offset in the guest's rows)` for each pixel, in the
/// planes' order.
template <u32 pixel_size> void for_each_pixel(const PixelPlanes& planes, auto visit) {
    const u32 width = planes.layout.width;
    u64 index = 0;
    // Rows count from the first of planes.rows, and y falls while index rises, which flips the
    // picture. With 8 linear rows of 240 pixels, index 0 is pixel 7 * 240 = 1680 of the guest's
    // rows.
    for (u32 y = planes.rows.size(); y-- > 0;) {
        if (!planes.layout.tiled) {
            for (u32 x = 0; x < width; ++x) visit(index++, (u64{y} * width + x) * pixel_size);
            continue;
        }
        // The start includes the row's place inside its tile, so adding tile_pixels reaches the
        // same row of the next tile. The width has to be whole tiles, or the last visits would run
        // past the row.
        u64 tile = gpu::tiled_pixel_index(0, y, width);
        for (u32 left = 0; left < width; left += gpu::tile_size, tile += gpu::tile_pixels) {
#pragma GCC unroll 8
            for (u32 x = 0; x < gpu::tile_size; ++x)
                visit(index++, (tile + gpu::index_in_tile(x, 0)) * pixel_size);
        }
    }
}

/// Calls `act` with the format as a constant, so that each gets a loop of its own.
void with_color_format(ColorFormat format, auto act) {
    // At most one comparison holds, and a format outside the list calls nothing.
    const auto each = [&]<ColorFormat... formats>() {
        ((format == formats ? act(std::integral_constant<ColorFormat, formats>{}) : void()), ...);
    };
    each.template operator()<ColorFormat::Rgba8, ColorFormat::Rgb8, ColorFormat::Rgb565, ColorFormat::Rgb5A1,
                             ColorFormat::Rgba4>();
}

void with_depth_size(u32 bytes, auto act) {
    if (bytes == 2) return act(std::integral_constant<u32, 2>{});
    if (bytes == 3) return act(std::integral_constant<u32, 3>{});
    act(std::integral_constant<u32, 4>{});
}

struct DepthStencil {
    u32 depth = 0; ///< in 24 bits
    u8 stencil = 0;
};

// Widening 16 bits rounds to the nearest value: 0x8000 becomes 0x800080, and 0xFFFF becomes
// 0xFFFFFF. The product needs 64 bits. With 3-byte pixels the fourth byte belongs to the next
// pixel, so it is not read.
DepthStencil decode_depth(u32 pixel_size, const u8* bytes) {
    const u32 low = base::load<u16>(bytes);
    if (pixel_size == 2) return {static_cast<u32>((u64{low} * max_depth + max_depth16 / 2) / max_depth16)};
    return {low | u32{bytes[2]} << 16, pixel_size == 4 ? bytes[3] : u8{0}};
}

// Undoes decode_depth, so 0x800080 gives 0x8000 again. The depth has to fit in 24 bits, or the
// 16-bit result would wrap.
void encode_depth(u32 pixel_size, DepthStencil value, u8* bytes) {
    if (pixel_size == 2)
        return base::store(bytes,
                           static_cast<u16>((u64{value.depth} * max_depth16 + max_depth / 2) / max_depth));
    base::store(bytes, static_cast<u16>(value.depth));
    bytes[2] = static_cast<u8>(value.depth >> 16);
    if (pixel_size == 4) bytes[3] = value.stencil;
}

f32 depth_as_float(u32 depth) {
    return static_cast<f32>(depth) / f32{max_depth};
}

// Works in f64 because f32 cannot hold the added half near 0xFFFFFF. The minimum keeps 1.0 and
// anything above it within 24 bits.
u32 depth_of_float(f32 value) {
    return std::min(base::sat<u32>(f64{value} * max_depth + 0.5), max_depth);
}

/// The index of the top left pixel of a guest pixel's square.
u64 square_at(const PixelPlanes& planes, u64 index) {
    if (planes.scale == 1) return index;
    const u32 width = planes.layout.width;
    // With a width of 240 at scale 2, index 241 is row 1, column 1, and gives (480 + 1) * 2 = 962:
    // row 2, column 2 of the 480 wide plane.
    return (index / width * planes.width() + index % width) * planes.scale;
}

template <u32 pixel_size> void decode_depth_rows(const PixelPlanes& planes, const u8* guest, u8* image) {
    u8* const stencils = image + planes.stencil_offset();
    for_each_pixel<pixel_size>(planes, [&](u64 index, u64 offset) {
        const auto [depth, stencil] = decode_depth(pixel_size, guest + offset);
        const u32 word = planes.float_depth ? std::bit_cast<u32>(depth_as_float(depth)) : depth;
        for (u64 row = square_at(planes, index), y = 0; y < planes.scale; ++y, row += planes.width()) {
            for (u64 at = row; at < row + planes.scale; ++at) {
                base::store(image + 4 * at, word);
                stencils[at] = stencil;
            }
        }
    });
}

template <u32 pixel_size> void encode_depth_rows(const PixelPlanes& planes, const u8* image, u8* guest) {
    const u8* const stencils = image + planes.stencil_offset();
    // Half a square down and half a square right. At scale 3 and a plane width of 720 that is 721,
    // and at scale 1 it is 0.
    const u64 to_middle = u64{planes.scale / 2} * (planes.width() + 1);
    for_each_pixel<pixel_size>(planes, [&](u64 index, u64 offset) {
        const u64 at = square_at(planes, index) + to_middle;
        const u32 word = base::load<u32>(image + 4 * at);
        // Vulkan leaves the top 8 bits of a copied 24-bit depth word undefined, so they are masked
        // off.
        const u32 depth = planes.float_depth ? depth_of_float(std::bit_cast<f32>(word)) : word & max_depth;
        encode_depth(pixel_size, {depth, stencils[at]}, guest + offset);
    });
}

} // namespace

void decode_rows(const PixelPlanes& planes, std::span<const u8> guest, std::span<u8> image) {
    const SurfaceFormat& format = planes.layout.format;
    const u8* const from = guest.data();
    u8* const to = image.data();
    if (!format.color)
        return with_depth_size(format.bytes_per_pixel,
                               [&](auto size) { decode_depth_rows<size()>(planes, from, to); });
    with_color_format(*format.color, [&](auto color) {
        for_each_pixel<bytes_per_pixel(color())>(planes, [=](u64 index, u64 offset) {
            base::store(to + 4 * index, decode_pixel(color(), from + offset));
        });
    });
}

void encode_rows(const ImagePixels& image, std::span<u8> guest) {
    const SurfaceFormat& format = image.planes.layout.format;
    const u8* const from = image.bytes.data();
    u8* const to = guest.data();
    if (!format.color)
        return with_depth_size(format.bytes_per_pixel,
                               [&](auto size) { encode_depth_rows<size()>(image.planes, from, to); });
    with_color_format(*format.color, [&](auto color) {
        for_each_pixel<bytes_per_pixel(color())>(image.planes, [=](u64 index, u64 offset) {
            encode_pixel(color(), base::load<u32>(from + 4 * index), to + offset);
        });
    });
}

// Vulkan takes a clear depth as a float whatever the image's format, so float_depth plays no part
// here. Channel 0 is the lowest byte of the decoded word, and a byte of 255 becomes 1.0.
VkClearValue clear_value(const SurfaceFormat& format, std::span<const u8> pixel) {
    if (!format.color) {
        const auto [depth, stencil] = decode_depth(format.bytes_per_pixel, pixel.data());
        return {.depthStencil = {depth_as_float(depth), stencil}};
    }
    const u32 color = decode_pixel(*format.color, pixel.data());
    const auto channel = [&](u32 index) { return static_cast<f32>(bits(color, 8 * index, 8)) / 255; };
    return {.color = {.float32 = {channel(0), channel(1), channel(2), channel(3)}}};
}

} // namespace display
