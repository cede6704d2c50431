/*
 * Draws the marks and badges that lie over a running game. They go to two of ImGui's draw lists:
 * touch marks, corner badges and the banner lie below the windows, the notice and the pointer
 * above them. `show_game_overlay` reads what to show from the frame, and the one thing it changes
 * is the notice, which it clears when its time is up. Within a list, what is drawn later covers
 * what came before, so the order of the calls matters.
 */
#include <numbers>

#include "frontend/gui/strokes.h"
#include "frontend/ui/windows/windows.h"

namespace frontend {

namespace {

using gui::premultiplied;
using gui::rgba;

// Places as fractions of the screen's width and height, 0.5 being the middle. The offsets given
// beside them point inwards, hence the negative ones at the right and the bottom.
constexpr ImVec2 top_left(0, 0), top_middle(0.5f, 0), top_right(1, 0), bottom_right(1, 1);
constexpr f32 margin = gui::screen_margin;

ImDrawList& under_windows() {
    return *ImGui::GetBackgroundDrawList();
}

ImDrawList& over_windows() {
    return *ImGui::GetForegroundDrawList();
}

/// A ring that lies on the ground below each point. `scale` is that of the bottom screen.
void draw_touch_marks(std::span<const TouchMark> marks, f32 scale) {
    // Sizes follow the bottom screen within limits, so that a mark stays visible on a small one
    // and modest on a large one. At a scale of 2 the ring's radii are 23 and 13; at 4 they would
    // be 46 and 26, and are held at 26 and 15.
    const auto scaled = [&](f32 length, f32 min, f32 max) { return std::clamp(length * scale, min, max); };
    const ImVec2 drop(0, scaled(5, 2, 14)), radius(scaled(11.5f, 7, 26), scaled(6.5f, 4, 15));
    for (const TouchMark& mark : marks) {
        std::array<ImVec2, 20> ring;
        // Twenty points, 18 degrees apart. The first is not repeated at the end, as
        // `ImDrawFlags_Closed` joins the last to it.
        for (size_t i = 0; i < ring.size(); ++i) {
            const f32 angle = i * 2 * std::numbers::pi_v<f32> / ring.size();
            ring[i] = ImVec2(mark.x, mark.y) + drop + radius * ImVec2(std::cos(angle), std::sin(angle));
        }
        const auto stroke = [&](gui::Color color, f32 width) {
            gui::stroke_line(under_windows(), ring, color, width, ImDrawFlags_Closed);
        };
        under_windows().AddConvexPolyFilled(ring.data(), ring.size(),
                                            mark.pressed ? premultiplied(55, 13, 13, 55)
                                                         : premultiplied(10, 36, 55, 55));
        // The dark line is wider and comes first, so it remains as an edge around the coloured
        // one: at a scale of 1, 3.4 against 2 leaves 0.7 on either side.
        stroke(rgba(6, 9, 15, 190), scaled(3.4f, 2.2f, 5));
        stroke(mark.pressed ? rgba(255, 62, 62) : rgba(45, 165, 255), scaled(2, 1.5f, 3.2f));
    }
}

void draw_pointer_label(std::string_view label, ImVec2 origin, gui::Color outline) {
    constexpr gui::TextStyle style{.size = 11, .color = gui::color::white};
    constexpr ImVec2 padding(4, 1.5f);
    constexpr f32 rounding = 4;
    // `origin` and `end` bound the text itself. The box reaches beyond them by the padding, so a
    // caller must leave room for that.
    const ImVec2 end = origin + ImVec2(gui::text_width(label, style), gui::line_height(style));
    over_windows().AddRectFilled(origin - padding, end + padding, rgba(8, 12, 23, 195), rounding);
    over_windows().AddRect(origin - padding, end + padding, outline, rounding);
    gui::paint_line(over_windows(), label, style, origin, end);
}

void draw_pointer_mark(const PointerMark& pointer) {
    const bool pressed = pointer.at.pressed;
    const ImVec2 middle(pointer.at.x, pointer.at.y);
    const f32 radius = pressed ? 12 : 9;
    const gui::Color ring = pressed ? rgba(255, 196, 0) : rgba(0, 229, 255);

    ImDrawList& layer = over_windows();
    layer.AddCircleFilled(middle, radius + 4,
                          pressed ? premultiplied(95, 67, 0, 95) : premultiplied(0, 58, 65, 65));
    // Same radius as the coloured ring, but 3.5 wide against 2, which leaves a dark edge that
    // shows on bright games. With 0 segments ImGui picks their number by the radius.
    layer.AddCircle(middle, radius, rgba(8, 12, 20, 210), 0, 3.5f);
    layer.AddCircle(middle, radius, ring, 0, 2);
    layer.AddCircleFilled(middle, pressed ? 3.5f : 2.5f, gui::color::white);
    if (!pointer.label.empty())
        draw_pointer_label(pointer.label, middle + ImVec2(radius + 5, radius - 2), ring);
}

void draw_banner(std::string_view text) {
    constexpr gui::BadgeLook look{.text = {18, gui::Face::strong, rgba(255, 230, 90)},
                                  .padding = {14, 6},
                                  .fill = rgba(10, 16, 31, 220),
                                  .stroke = rgba(255, 200, 40),
                                  .stroke_width = 2,
                                  .rounding = 8};
    gui::paint_badge(under_windows(), text, top_middle, {0, 10}, look);
}

void draw_corner_text(std::string_view text) {
    gui::paint_badge(under_windows(), text, bottom_right, {-margin, -margin});
}

/// Drawn over the windows too, since it often answers a button of the menu.
void draw_notice(std::optional<Notice>& notice, Instant now) {
    constexpr std::chrono::milliseconds lifetime{2500};
    // Cleared before the test below, so that a notice is gone in the very frame it reaches 2.5 s.
    // The reference lets this empty the one in `UiState`.
    if (notice && now - notice->shown_at >= lifetime) notice.reset();
    if (notice)
        gui::paint_badge(over_windows(), notice->text, top_middle, {0, margin}, {.fill = gui::color::popup});
}

} // namespace

void show_game_overlay(UiFrame& frame) {
    draw_touch_marks(frame.touch_marks, frame.bottom_scale);
    draw_notice(frame.ui.notice, frame.now);
    if (frame.fast_forward) gui::paint_badge(under_windows(), "» fast forward", top_right, {-margin, margin});
    if (frame.paused) gui::paint_badge(under_windows(), "paused [F1]", top_right, {-margin, margin});
    // The rate comes from the running game, so there must be one whenever this setting is on.
    if (frame.settings.show_fps)
        gui::paint_badge(under_windows(), fmt::format("{:.0f} fps", frame.running->fps), top_left,
                         {margin, margin});
    if (frame.corner_text) draw_corner_text(*frame.corner_text);
    if (frame.banner_text) draw_banner(*frame.banner_text);
    // Last, so that the pointer also lies over a notice in the same list.
    if (frame.pointer_mark) draw_pointer_mark(*frame.pointer_mark);
}

} // namespace frontend
