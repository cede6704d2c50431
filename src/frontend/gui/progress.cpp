// What shows that something takes time.
#include "frontend/gui/controls.h"

#include "frontend/gui/context.h"
#include "frontend/gui/layout.h"
#include "frontend/gui/strokes.h"
#include "frontend/gui/text.h"

namespace frontend::gui {

// With a text, the bar lies at the bottom of a control's height: of the 28 points, the text gets
// the upper 20, then come a gap of 2, the bar's 4 and another 2.
void progress_bar(f32 fraction, std::string_view text, f32 width) {
    constexpr f32 bar_height = 4;
    ImGui::Dummy(
        {width == fill ? room() : std::min(width, room()), text.empty() ? bar_height : control_height});
    const auto [min, max] = GImGui->LastItemData.Rect;
    list_text(text, {min, max});
    // Has to come before another item is added, because `help` asks about the last one.
    if (text_width(text, style::tiny) > max.x - min.x) help(text);

    ImDrawList& layer = *ImGui::GetWindowDrawList();
    const f32 bottom = text.empty() ? max.y : max.y - 2;
    const ImVec2 start(min.x, bottom - bar_height);
    paint_line(layer, text, style::tiny, min, {max.x, start.y - 2});
    layer.AddRectFilled(start, {max.x, bottom}, color::track.resting, bar_height);
    // The filled part is never shorter than the bar is high, which leaves room for its round ends:
    // on a bar of 104 points, a fraction of 0.5 fills 54.
    if (fraction > 0)
        layer.AddRectFilled(start, {ImLerp(min.x + bar_height, max.x, std::min(fraction, 1.0f)), bottom},
                            color::accent, bar_height);
}

void spinner() {
    constexpr f32 stroke = 2.5f, turns_per_second = 1.1f, full_turn = 2 * IM_PI;
    ImGui::Dummy({spinner_side, control_height});
    const ImVec2 middle = GImGui->LastItemData.Rect.GetCenter();
    // Half of the stroke lies outside its path, so the radius is smaller by that much.
    const f32 radius = (spinner_side - stroke) / 2;
    // The remainder is taken in double precision. As f32, the time would grow coarser the longer
    // the program runs, and the turning would become jerky.
    const auto start = static_cast<f32>(std::fmod(ImGui::GetTime() * turns_per_second, 1.0) * full_turn);

    ImDrawList& layer = *ImGui::GetWindowDrawList();
    layer.PathArcTo(middle, radius, start, start + 0.7f * full_turn, 24);
    stroke_path(layer, color::accent, stroke);
}

} // namespace frontend::gui
