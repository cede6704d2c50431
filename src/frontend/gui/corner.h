// What floats over the game and all windows in the screen's bottom left corner, in colours of its own.
#pragma once

#include "frontend/gui/layout.h"

namespace frontend::gui {

struct CornerLook {
    /// Tells the area from others.
    std::string_view name;
    /// From the corner: to the right, and upwards.
    ImVec2 distance;
    /// The width at which rows end. The area is only as large as its content.
    f32 max_width = 0;
    /// Whether the area takes clicks. If not, they go to what lies under it.
    bool takes_input = true;
};

/// The area has no background, and does not take the keyboard when it appears. Call this after
/// `dim_covered_windows`, which would take it for a window.
void corner_area(const CornerLook& look, const Content& content);

struct FrameLook {
    ImVec2 padding;
    Color fill = color::none;
    Color stroke = color::none;
    f32 stroke_width = 1;
    f32 rounding = control_rounding;
    /// Whether the frame fills the row. If not, it is only as wide as its content.
    bool fills_row = false;
};

void framed(const FrameLook& look, const Content& content);

/// The frame's padding lies to the left and right of the text.
bool framed_button(std::string_view name, TextStyle style, const FrameLook& look, f32 height);

/// Scrolls within this height, and stays at the end until the user scrolls away from it.
void following_list(std::string_view name, f32 height, const Content& content);

} // namespace frontend::gui
