// Where the two screens stand in the window. Pure arithmetic, which the presenters draw by and the mouse is
// mapped by, so that a click lands where the picture is.
#pragma once

#include <optional>
#include <vector>

#include "display/screen_choices.h"

namespace display {

/// How the screens are shown.
struct ScreenView {
    Layout layout = Layout::stacked;
    Orientation orientation = Orientation::north;
    TopShape top_shape = TopShape::console;
    Stereo stereo = Stereo::off;
    Filter filter = Filter::smooth;
    bool integer_scale = false;
    bool swap_eyes = false;

    bool operator==(const ScreenView&) const = default;
};

struct ScreenExtent {
    f32 width = 0, height = 0;

    bool operator==(const ScreenExtent&) const = default;
};

/// In window pixels from the top left corner, not always whole.
struct ScreenRect {
    f32 x = 0, y = 0, width = 0, height = 0;

    bool operator==(const ScreenRect&) const = default;
};

/// A screen that the layout leaves out has no place.
struct ScreenPlacement {
    std::optional<ScreenRect> top, bottom;
};

/// `both_eyes` is the top screen, made of both pictures by the stereo shader.
enum class ScreenSlot : u8 { left_eye, right_eye, bottom, both_eyes };

struct ScreenQuad {
    ScreenRect rect;
    ScreenSlot slot{};

    bool operator==(const ScreenQuad&) const = default;
};

/// The box around the screens as they are turned, in the console's pixels.
ScreenExtent layout_extent(const ScreenView& view);

/// As large as fits, and centred. Takes no account of stereo.
ScreenPlacement place_screens(u32 width, u32 height, const ScreenView& view);

/// What a presenter draws, in order: the placement once, or once for each eye.
std::vector<ScreenQuad> screen_quads(u32 width, u32 height, const ScreenView& view, bool has_right_eye);

} // namespace display
