// How clip space maps to pixels and to depth, and which buffer and rectangle of it a draw may touch. Pure
// functions of the registers.
#pragma once

#include <optional>

#include "gpu/registers.h"

namespace gpu {

struct Viewport {
    f32 x = 0, y = 0, width = 0, height = 0;
};

struct DepthMap {
    f32 scale = 0, offset = 0;
    bool w_buffer = false; ///< the mapped depth is multiplied by w
};

/// Pixels [x0, x1) by [y0, y1). y counts up from the bottom: buffer row r holds y = height - 1 - r.
struct PixelRectangle {
    i32 x0 = 0, y0 = 0, x1 = 0, y1 = 0;
};

inline bool is_empty(const PixelRectangle& box) {
    return box.x0 >= box.x1 || box.y0 >= box.y1;
}

/// The size of the colour and depth buffers, and the part of them that the viewport covers. A viewport may
/// reach past them, as when a title shakes its picture.
struct DrawArea {
    u32 width = 0, height = 0;
    PixelRectangle rectangle;
    bool flipped = false; ///< window y becomes height - y
};

/// If a title never set the size of its buffers, they are as large as the viewport, up to this.
inline constexpr i32 max_buffer_side = 2048;

/// None when a side is zero or negative: such a draw is dropped.
std::optional<Viewport> viewport_config(const Registers& registers);
DepthMap depth_map_config(const Registers& registers);
DrawArea draw_area(const Registers& registers, const Viewport& viewport);

} // namespace gpu
