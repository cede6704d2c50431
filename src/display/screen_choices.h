// The user's choices of how the two screens are shown. The settings store them, the presenters obey them.
#pragma once

#include "base/types.h"

namespace display {

enum class Layout : u8 { stacked, side_by_side, top_only, bottom_only, large_top };

/// The screens turned by 0, 90, 180 and 270 degrees.
enum class Orientation : u8 { north, east, south, west };

constexpr bool is_on_its_side(Orientation orientation) {
    return orientation == Orientation::east || orientation == Orientation::west;
}

/// How pixels look when scaled up: blurred, with soft edges between them, or as plain squares.
enum class Filter : u8 { smooth, sharp, pixels };

/// The wider shapes are for titles that were changed to draw a wider scene.
enum class TopShape : u8 { console, wide16x9, wide21x9 };

/// How the top screen's two eyes are shown.
enum class Stereo : u8 { off, anaglyph, side_by_side, half_side_by_side, interlaced };

} // namespace display
