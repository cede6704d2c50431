/*
 * Decodes viewport, depth and framebuffer registers into the numbers that triangle assembly and
 * drawing work with. `draw_area` needs a viewport that `viewport_config` has accepted, and cuts it
 * to the buffers.
 */
#include "gpu/triangles/viewport.h"

#include <algorithm>
#include <cmath>

#include "base/sat.h"
#include "gpu/formats/float_formats.h"
#include "gpu/registers.h"

namespace gpu {

namespace {

i32 nearest(f32 value) {
    return base::sat<i32>(std::round(value));
}

} // namespace

std::optional<Viewport> viewport_config(const Registers& registers) {
    const u32 origin = registers[reg::viewport_origin];
    // Each origin is a signed 10-bit number, from -512 to 511.
    const Viewport viewport{.x = static_cast<f32>(sign_extend(origin, 10)),
                            .y = static_cast<f32>(sign_extend(origin >> 16, 10)),
                            .width = 2 * f24_to_f32(registers[reg::viewport_half_width]),
                            .height = 2 * f24_to_f32(registers[reg::viewport_half_height])};
    if (viewport.width <= 0 || viewport.height <= 0) return std::nullopt;
    return viewport;
}

DepthMap depth_map_config(const Registers& registers) {
    return {.scale = f24_to_f32(registers[reg::depth_scale]),
            .offset = f24_to_f32(registers[reg::depth_offset]),
            .w_buffer = !bit(registers[reg::depth_map_enable], 0)};
}

DrawArea draw_area(const Registers& registers, const Viewport& viewport) {
    const u32 size = registers[reg::framebuffer_size];
    const bool flipped = !bit(size, 24);
    const i32 right = nearest(viewport.x + viewport.width), top = nearest(viewport.y + viewport.height);
    // The height is stored less one, so 239 means 240 rows; the width is stored as it is.
    i32 width = static_cast<i32>(bits(size, 0, 11)), height = static_cast<i32>(bits(size, 12, 10)) + 1;
    if (width == 0) {
        width = std::clamp(right, 1, max_buffer_side);
        // The register's height is the lower limit. It is at most 1024, so the limits of the clamp
        // stay in order.
        height = std::clamp(top, height, max_buffer_side);
    }

    PixelRectangle rectangle{std::max(nearest(viewport.x), 0), std::max(nearest(viewport.y), 0),
                             std::min(right, width), std::min(top, height)};
    // The edges trade places: in a height of 240, rows 0 to 100 become 140 to 240.
    if (flipped) rectangle = {rectangle.x0, height - rectangle.y1, rectangle.x1, height - rectangle.y0};
    return {static_cast<u32>(width), static_cast<u32>(height), rectangle, flipped};
}

} // namespace gpu
