// Pictures to hand to a presenter, and the colours that it then shows.
#pragma once

#include <algorithm>
#include <functional>

#include "gpu/screen_image.h"

using Rgb = std::array<int, 3>;
inline constexpr Rgb black{0, 0, 0}, white{255, 255, 255}, red{255, 0, 0}, blue{0, 0, 255};

// Fills the pixels row by row: index 405 in a picture 400 wide is x 5, y 1.
inline gpu::ScreenImage picture(u32 width, const std::function<Rgb(int x, int y)>& color_at,
                                u32 height = gpu::screen_height) {
    std::vector<u8> rgba(width * height * 4);
    // An `Rgb` has three values, so the fourth byte of each pixel stays 0.
    for (u32 i = 0; i < width * height; ++i) std::ranges::copy(color_at(i % width, i / width), &rgba[i * 4]);
    return {gpu::CpuPicture{std::make_shared<const std::vector<u8>>(std::move(rgba))}, width, height};
}

inline gpu::ScreenImage plain(Rgb color) {
    return picture(gpu::top_screen_width, [&](int, int) { return color; });
}

// Each channel may differ by up to 2, so 253 passes for 255 and 252 does not.
inline bool alike(Rgb a, Rgb b) {
    return std::ranges::equal(a, b, [](int x, int y) { return std::abs(x - y) <= 2; });
}
