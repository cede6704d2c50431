// The numbers by which both presenters steer the shaders in display/shaders.
#pragma once

#include "display/screen_layout.h"

namespace display {

/// The shaders' `mode`, which is a constant of each program. A driver that draws in software runs every
/// branch of a shader for every pixel: one program for all modes would take it up to twice as long.
enum class Sampling : u8 { smooth, pixels, sharp, reduced };
inline constexpr size_t sampling_count = static_cast<size_t>(Sampling::reduced) + 1;

/// How to sample a picture of `width` by `height` texels that is turned, and stretched to `shown` window
/// pixels.
Sampling sampling_for(u32 width, u32 height, ScreenExtent shown, const ScreenView& view);

/// The stereo shader's `stereo`.
constexpr i32 stereo_number(Stereo stereo) {
    return stereo == Stereo::anaglyph ? 1 : 2;
}

} // namespace display
