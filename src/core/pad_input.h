// What the player holds during one frame. The front end fills it, the hooks may filter it, and the input
// services turn it into what the title reads.
#pragma once

#include "base/types.h"

namespace core {

/// The bits of `PadInput::buttons`. The Circle Pad's direction bits are the input service's to add.
namespace button {
inline constexpr u32 a = 1u << 0;
inline constexpr u32 b = 1u << 1;
inline constexpr u32 select = 1u << 2;
inline constexpr u32 start = 1u << 3;
inline constexpr u32 right = 1u << 4;
inline constexpr u32 left = 1u << 5;
inline constexpr u32 up = 1u << 6;
inline constexpr u32 down = 1u << 7;
inline constexpr u32 r = 1u << 8;
inline constexpr u32 l = 1u << 9;
inline constexpr u32 x = 1u << 10;
inline constexpr u32 y = 1u << 11;
inline constexpr u32 zl = 1u << 14;
inline constexpr u32 zr = 1u << 15;

inline constexpr u32 directional_pad = right | left | up | down;
} // namespace button

struct PadInput {
    u32 buttons = 0;

    /// From -1 (left, down) to 1 (right, up).
    f32 circle_x = 0, circle_y = 0;
    f32 cstick_x = 0, cstick_y = 0;

    /// The vector's length is the angle by which the console is turned, in radians, at most a quarter turn.
    f32 tilt_x = 0, tilt_y = 0;

    /// 1 while the stylus is down; only then does the point (0 to 319, 0 to 239) mean anything.
    u16 touching = 0;
    u16 touch_x = 0, touch_y = 0;
    u16 reserved = 0;

    bool operator==(const PadInput&) const = default;
};
static_assert(sizeof(PadInput) == 36);

} // namespace core
