// The picture of one screen, on its way from the console to whoever shows or saves it.
#pragma once

#include <array>
#include <memory>
#include <span>
#include <variant>
#include <vector>

#include "gpu/formats/color_format.h"

namespace gpu {

inline constexpr u32 top_screen_width = 400;
inline constexpr u32 bottom_screen_width = 320;
inline constexpr u32 screen_height = 240;

/// RGBA8 rows, the top one first. Null means that there is no new picture.
struct CpuPicture {
    std::shared_ptr<const std::vector<u8>> rgba;
};

/// A picture inside an image of the hardware renderer, in coordinates from 0 to 1.
struct RendererImage {
    std::array<f32, 4> area{};   ///< x, y, width, height
    std::array<f32, 4> bounds{}; ///< least x and y, greatest x and y: half a texel inside the edges
    u64 view = 0;
};

struct ScreenImage {
    std::variant<CpuPicture, RendererImage> content;
    u32 width = 0;
    u32 height = 0;
};

/// A framebuffer in guest memory. It holds the screen turned by a quarter: each of its rows is one column.
struct FramebufferBytes {
    u32 address = 0;      ///< virtual
    u32 screen_width = 0; ///< pixels of a row that are shown: 240
    u32 row_count = 0;    ///< 400 or 320
    u32 stride_pixels = 0;
    ColorFormat format = ColorFormat::Rgba8;
    std::span<const u8> bytes;
};

/// Where the hardware renderer holds such a framebuffer. Two locations are equal only for the same picture:
/// when a title draws into one buffer again, `key` changes.
struct ScreenLocation {
    u32 surface_width = 0;
    u32 surface_height = 0;
    u64 key = 0; ///< the submission that carries the picture
    u32 first_row = 0;
    u32 row_count = 0;
    u32 surface_address = 0;
    u32 screen_width = 0;
    ColorFormat format = ColorFormat::Rgba8;

    bool operator==(const ScreenLocation&) const = default;
};

} // namespace gpu
