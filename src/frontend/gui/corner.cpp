/*
 * Pins a bare window to the bottom left of the screen and supplies frames, framed buttons and a
 * scrolling list as content. The area is positioned and raised anew in each call, and one that
 * takes input is noted in the shared context. Frames and framed buttons are painted by the same
 * helper, but a frame is measured from its content and a button from its text.
 */
#include "frontend/gui/corner.h"

#include "frontend/gui/context.h"
#include "frontend/gui/strokes.h"
#include "frontend/gui/text.h"

namespace frontend::gui {

namespace {

void paint_frame(ImDrawList& layer, ImRect box, const FrameLook& look) {
    layer.AddRectFilled(box.Min, box.Max, look.fill, look.rounding);
    stroke_rect(layer, box.Min, box.Max, look.stroke, look.rounding, look.stroke_width);
}

} // namespace

void corner_area(const CornerLook& look, const Content& content) {
    constexpr ImGuiWindowFlags flags = ImGuiWindowFlags_NoDecoration | ImGuiWindowFlags_NoMove |
                                       ImGuiWindowFlags_NoBackground | ImGuiWindowFlags_AlwaysAutoResize |
                                       ImGuiWindowFlags_NoScrollWithMouse |
                                       ImGuiWindowFlags_NoFocusOnAppearing;
    const Titled titled(look.name);
    // The pivot {0, 1} puts the window's bottom left corner at this point, so it grows upwards: on
    // a screen 600 high, a distance of {10, 20} gives (10, 580).
    ImGui::SetNextWindowPos({look.distance.x, screen_size().y - look.distance.y}, ImGuiCond_Always, {0, 1});
    ImGui::PushStyleVar(ImGuiStyleVar_WindowPadding, {0, 0});
    ImGui::PushStyleVar(ImGuiStyleVar_WindowBorderSize, 0);
    ImGui::PushStyleVar(ImGuiStyleVar_WindowMinSize, {1, 1});
    ImGui::Begin(std::string(look.name).c_str(), nullptr,
                 look.takes_input ? flags : flags | ImGuiWindowFlags_NoInputs);
    // Popped right after Begin, so the content is laid out with the usual style.
    ImGui::PopStyleVar(3);

    ImGui::BringWindowToDisplayFront(GImGui->CurrentWindow);
    if (look.takes_input) current().corner = GImGui->CurrentWindow;
    group(content, look.max_width);
    ImGui::End();
}

void framed(const FrameLook& look, const Content& content) {
    const ImVec2 corner = ImGui::GetCursorScreenPos();
    const f32 inner_width = room() - 2 * look.padding.x;

    // The frame's size is known only after the content, but the fill has to lie under that.
    ImDrawList& layer = *ImGui::GetWindowDrawList();
    // The content goes into channel 1 and the frame into channel 0 afterwards; merging puts
    // channel 0 underneath.
    layer.ChannelsSplit(2);
    layer.ChannelsSetCurrent(1);
    ImGui::SetCursorScreenPos(corner + look.padding);
    group(content, inner_width);
    ImRect box(corner, ImGui::GetItemRectMax() + look.padding);
    if (look.fills_row) box.Max.x = corner.x + inner_width + 2 * look.padding.x;
    layer.ChannelsSetCurrent(0);
    paint_frame(layer, box, look);
    layer.ChannelsMerge();

    // Goes back and claims the whole frame as one item, so what follows starts after the padding
    // too.
    ImGui::SetCursorScreenPos(corner);
    ImGui::Dummy(box.GetSize());
}

bool framed_button(std::string_view name, TextStyle style, const FrameLook& look, f32 height) {
    const std::string_view text = shown_part(name);
    const f32 width = std::ceil(text_width(text, style)) + 2 * look.padding.x;
    const Control control = add_clickable(name, "", {width, height});
    if (!control.visible) return false;

    ImDrawList& layer = *ImGui::GetWindowDrawList();
    const auto [min, max] = control.box;
    paint_frame(layer, control.box, look);
    if (control.hovered && look.fill != color::none)
        layer.AddRectFilled(min, max, color::bare_control.held, look.rounding);
    paint_line(layer, text, control.hovered && look.fill == color::none ? style.in(color::white) : style, min,
               max, 0.5f);
    return control.clicked;
}

void following_list(std::string_view name, f32 height, const Content& content) {
    if (ImGui::BeginChild(std::string(name).c_str(), {room(), height}, ImGuiChildFlags_None,
                          ImGuiWindowFlags_NoBackground | ImGuiWindowFlags_NoNav)) {
        content();
        // The scroll limit was computed before this frame's content, so a view that was at the end
        // still counts as there when rows have just been added.
        if (ImGui::IsWindowAppearing() || ImGui::GetScrollY() >= ImGui::GetScrollMaxY())
            ImGui::SetScrollHereY(1);
    }
    // Needed even when BeginChild gives false.
    ImGui::EndChild();
}

} // namespace frontend::gui
