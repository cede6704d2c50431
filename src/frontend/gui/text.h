// Text in the menus. Any bytes may be shown: nothing in them is markup.
#pragma once

#include <string_view>

#include "frontend/gui/theme.h"

namespace frontend::gui {

f32 line_height(TextStyle style);

/// The width of the text on one line.
f32 text_width(std::string_view text, TextStyle style = {});

/// The size of the text when its lines are broken at `max_width`.
ImVec2 text_size(std::string_view text, TextStyle style, f32 max_width);

// These take a place in the layout. Without a width, they get all that is still free in the row.

/// A paragraph.
void text(std::string_view text, TextStyle style = {}, f32 width = 0);
void centered_text(std::string_view text, TextStyle style = {});
/// At most so many lines of a paragraph. When it is cut, its help has all of it.
void short_text(std::string_view text, TextStyle style, size_t max_lines);

struct Phrase {
    std::string_view text;
    TextStyle style;
};

/// A paragraph in several styles, with `distance` between them.
void phrases(std::initializer_list<Phrase> parts, f32 distance);

/// Which end of a line gives way to an ellipsis.
enum class Cut : u8 { end, start };

/// One line, as high as a control so that it can stand beside one. When it is cut, its help has all of it.
void label(std::string_view text, TextStyle style = {}, f32 max_width = 0, Cut cut = Cut::end);

/// In the middle of exactly that width, as high as a control. What is too long for one line takes two, or is
/// cut.
void centered_label(std::string_view text, TextStyle style, f32 width);

/// A word or two on a tint of their own colour.
void tag(std::string_view text, Color color);
f32 tag_width(std::string_view text);

/// Shown while the mouse rests on what was added last. An empty text shows nothing.
void help(std::string_view text);

// These only paint.

/// One line in the box, in the middle of its height. `align` is 0 for the left end and 1 for the right.
void paint_line(ImDrawList& layer, std::string_view text, TextStyle style, ImVec2 min, ImVec2 max,
                f32 align = 0, Cut cut = Cut::end);

struct BadgeLook {
    TextStyle text;
    ImVec2 padding{10, 5};
    Color fill = with_alpha(color::window, 230);
    Color stroke = color::outline;
    f32 stroke_width = 1;
    f32 rounding = control_rounding;
};

/// A framed text that takes no input. `anchor` is the same spot on the screen and on the badge, from (0, 0)
/// at the top left to (1, 1); `offset` moves it from there.
void paint_badge(ImDrawList& layer, std::string_view text, ImVec2 anchor, ImVec2 offset, BadgeLook look = {});

} // namespace frontend::gui
