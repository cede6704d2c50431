/*
 * Computes where the screens go in the window. The layout is first built upright from the top left
 * corner, already scaled, then each rectangle is turned and moved by the margins that centre it.
 * For stereo, `screen_quads` takes that one placement and emits it once or twice, with the picture
 * that each copy shows. `upright_extent` and `upright_placement` must agree for each layout, since
 * the scale and the margins come from the first and the rectangles from the second.
 */
#include "display/screen_layout.h"

#include <algorithm>
#include <cmath>

#include "gpu/screen_image.h"

namespace display {

namespace {

constexpr f32 bottom_width = gpu::bottom_screen_width;
constexpr f32 row_count = gpu::screen_height;

// The arithmetic is in floats, so a shape need not give a whole width: 240 rows at 16:9 are about
// 426.7 wide.
f32 top_width(TopShape shape) {
    switch (shape) {
    case TopShape::wide16x9: return row_count * 16 / 9;
    case TopShape::wide21x9: return row_count * 21 / 9;
    case TopShape::console: break;
    }
    return gpu::top_screen_width;
}

ScreenExtent upright_extent(const ScreenView& view) {
    const f32 top = top_width(view.top_shape);
    switch (view.layout) {
    case Layout::stacked: return {std::max(top, bottom_width), 2 * row_count};
    case Layout::side_by_side: return {top + bottom_width, row_count};
    case Layout::top_only: return {top, row_count};
    // The bottom screen has half its size here and stands beside the top one, so it adds half its
    // width and no height.
    case Layout::large_top: return {top + bottom_width / 2, row_count};
    case Layout::bottom_only: break;
    }
    return {bottom_width, row_count};
}

/// A factor below 1 stays, or nothing would be left.
f32 allowed_factor(f32 factor, const ScreenView& view) {
    return view.integer_scale && factor >= 1 ? std::floor(factor) : factor;
}

ScreenPlacement upright_placement(const ScreenView& view, f32 scale) {
    const ScreenRect top{0, 0, top_width(view.top_shape) * scale, row_count * scale};
    const auto bottom_at = [](f32 x, f32 y, f32 factor) {
        return ScreenRect{x, y, bottom_width * factor, row_count * factor};
    };
    switch (view.layout) {
    case Layout::stacked:
        // Centres the bottom screen under the top one: with widths of 400 and 320 and a scale of
        // 2, it starts at (400 - 320) * 0.5 * 2 = 80.
        return {top,
                bottom_at((upright_extent(view).width - bottom_width) * 0.5f * scale, top.height, scale)};
    case Layout::side_by_side: return {top, bottom_at(top.width, 0, scale)};
    case Layout::top_only: return {top, std::nullopt};
    case Layout::large_top: {
        // The half size is rounded on its own. With whole scales, a scale of 3 gives 1.5 and so 1,
        // which leaves part of the reserved width empty; a scale of 1 gives 0.5, which stays. The
        // y keeps the lower edges of both screens level.
        const f32 factor = allowed_factor(0.5f * scale, view);
        return {top, bottom_at(top.width, top.height - row_count * factor, factor)};
    }
    case Layout::bottom_only: break;
    }
    return {std::nullopt, bottom_at(0, 0, scale)};
}

/// `frame` is the upright box that the rectangle turns with.
ScreenRect turned(ScreenRect rect, ScreenExtent frame, Orientation orientation) {
    // The frame must be scaled like the rectangle. For a 30 by 40 rectangle at (10, 20) in a frame
    // of 100 by 200, these are 60 and 140: east puts it at (140, 10) and west at (20, 60), both 40
    // by 30.
    const f32 from_right = frame.width - rect.x - rect.width;
    const f32 from_bottom = frame.height - rect.y - rect.height;
    switch (orientation) {
    case Orientation::east: return {from_bottom, rect.x, rect.height, rect.width};
    case Orientation::south: return {from_right, from_bottom, rect.width, rect.height};
    case Orientation::west: return {rect.y, from_right, rect.height, rect.width};
    case Orientation::north: break;
    }
    return rect;
}

/// One eye's copy of the placement: narrowed by `squeeze`, then moved right by `shift`.
void add_quads(std::vector<ScreenQuad>& quads, const ScreenPlacement& placement, ScreenSlot top_slot,
               f32 squeeze = 1, f32 shift = 0) {
    const auto add = [&](const std::optional<ScreenRect>& rect, ScreenSlot slot) {
        if (rect)
            quads.push_back(
                {{rect->x * squeeze + shift, rect->y, rect->width * squeeze, rect->height}, slot});
    };
    add(placement.top, top_slot);
    add(placement.bottom, ScreenSlot::bottom);
}

} // namespace

ScreenExtent layout_extent(const ScreenView& view) {
    const ScreenExtent upright = upright_extent(view);
    return is_on_its_side(view.orientation) ? ScreenExtent{upright.height, upright.width} : upright;
}

ScreenPlacement place_screens(u32 width, u32 height, const ScreenView& view) {
    const ScreenExtent window{static_cast<f32>(width), static_cast<f32>(height)};
    const ScreenExtent upright = upright_extent(view), extent = layout_extent(view);
    // The tighter direction decides: an extent of 400 by 480 in a window of 1000 by 960 allows 2.5
    // and 2, so the scale is 2.
    const f32 scale =
        allowed_factor(std::min(window.width / extent.width, window.height / extent.height), view);
    // Half of the room left over. With whole scales it is rounded down, as a margin of 18.5 would
    // put the screens between window pixels.
    const auto margin = [&](f32 room, f32 needed) {
        const f32 half = (room - needed * scale) * 0.5f;
        return view.integer_scale ? std::floor(half) : half;
    };

    ScreenPlacement placement = upright_placement(view, scale);
    for (std::optional<ScreenRect>* screen : {&placement.top, &placement.bottom}) {
        if (!*screen) continue;
        ScreenRect& rect = **screen;
        // The turn needs the upright box, but the margins need the turned one, so they are added
        // afterwards.
        rect = turned(rect, {upright.width * scale, upright.height * scale}, view.orientation);
        rect.x += margin(window.width, extent.width);
        rect.y += margin(window.height, extent.height);
    }
    return placement;
}

std::vector<ScreenQuad> screen_quads(u32 width, u32 height, const ScreenView& view, bool has_right_eye) {
    // Without a right eye both names mean the left picture, and swapping them changes nothing.
    ScreenSlot first = ScreenSlot::left_eye, second = has_right_eye ? ScreenSlot::right_eye : first;
    if (view.swap_eyes) std::swap(first, second);

    // Full side by side fits a whole layout into each half of the window. The half-width kind is
    // laid out for the full window and squeezed later.
    const u32 placed_width = view.stereo == Stereo::side_by_side ? width / 2 : width;
    const ScreenPlacement placement = place_screens(placed_width, height, view);
    std::vector<ScreenQuad> quads;
    switch (view.stereo) {
    // `swap_eyes` has no effect here, nor in the two modes below that draw a single copy.
    case Stereo::off: add_quads(quads, placement, ScreenSlot::left_eye); break;
    case Stereo::anaglyph:
    case Stereo::interlaced:
        add_quads(quads, placement, has_right_eye ? ScreenSlot::both_eyes : ScreenSlot::left_eye);
        break;
    case Stereo::side_by_side:
        add_quads(quads, placement, first);
        add_quads(quads, placement, second, 1, static_cast<f32>(placed_width));
        break;
    case Stereo::half_side_by_side:
        add_quads(quads, placement, first, 0.5f);
        // In a window 1600 wide, a screen at x 200 and 1200 wide is drawn 600 wide, at 100 for the
        // first eye and at 900 for the second.
        add_quads(quads, placement, second, 0.5f, static_cast<f32>(width) * 0.5f);
        break;
    }
    return quads;
}

} // namespace display
