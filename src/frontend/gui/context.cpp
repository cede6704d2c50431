/*
 * Places controls in the toolkit's layout and, while the context is `listing`, records them with
 * their boxes in pixels. Clickable controls build on add_control, which reserves the space,
 * registers the item and lists it even when it is scrolled away. Texts and controls both end up in
 * list_element, which appends to the current context. The shadow is painted apart from this.
 */
#include "frontend/gui/context.h"

#include "frontend/gui/strokes.h"

namespace frontend::gui {

namespace {

void list_element(Element element, ImRect box) {
    Context& context = current();
    const auto in_pixels = [scale = context.canvas.scale](ImRect rect) {
        return display::ScreenRect{rect.Min.x * scale, rect.Min.y * scale, rect.GetWidth() * scale,
                                   rect.GetHeight() * scale};
    };
    const ImGuiWindow& window = *GImGui->CurrentWindow;
    if ((window.Flags & ImGuiWindowFlags_Popup) == 0) element.window = context.window_title;
    element.box = in_pixels(box);
    // Outside any window the toolkit's fallback window is current, and the whole screen is taken
    // as the view.
    element.view =
        in_pixels(window.IsFallbackWindow ? ImRect({0, 0}, ImGui::GetIO().DisplaySize) : window.ClipRect);
    // Reads the flags in force now, so listing has to happen while the control's disabled scope is
    // still open.
    element.enabled = (GImGui->CurrentItemFlags & ImGuiItemFlags_Disabled) == 0;
    context.elements.push_back(std::move(element));
}

} // namespace

void list_text(std::string_view text, ImRect box) {
    if (current().listing) list_element({.name = std::string(text)}, box);
}

void list_control(std::string_view name, std::string_view value, ImRect box) {
    if (current().listing)
        list_element({.name = std::string(name), .value = std::string(value), .is_control = true}, box);
}

void paint_shadow() {
    constexpr int rings = 8;
    constexpr f32 ring_width = 2, darkest = 70;
    const ImGuiWindow& window = *GImGui->CurrentWindow;
    window.DrawList->PushClipRectFullScreen();
    for (int ring = 0; ring < rings; ++ring) {
        // Ring 0 lies 1 point out at full strength; ring 4 lies 9 points out, where 0.5 cubed
        // leaves 70 * 0.125 = 8.75.
        const f32 distance = (ring + 0.5f) * ring_width, nearness = 1 - static_cast<f32>(ring) / rings;
        ImRect box = window.Rect();
        box.Expand(distance);
        window.DrawList->PathRect(box.Min, box.Max, window.WindowRounding + distance);
        stroke_path(*window.DrawList, rgba(0, 0, 0, darkest * nearness * nearness * nearness), ring_width,
                    ImDrawFlags_Closed);
    }
    window.DrawList->PopClipRect();
}

Control add_control(std::string_view name, std::string_view value, ImVec2 size) {
    // At least 1 point, so that a full row without room does not give an empty box.
    if (size.x == fill) size.x = std::max(std::floor(ImGui::GetContentRegionAvail().x), 1.0f);
    const ImVec2 corner = ImGui::GetCursorScreenPos();
    Control control{ImGui::GetID(name.data(), name.data() + name.size()), {corner, corner + size}};
    ImGui::ItemSize(size);
    control.visible = ImGui::ItemAdd(control.box, control.id);
    if (control.visible) ImGui::RenderNavCursor(control.box, control.id);
    list_control(shown_part(name), value, control.box);
    return control;
}

Control add_clickable(std::string_view name, std::string_view value, ImVec2 size) {
    Control control = add_control(name, value, size);
    // Skipped when out of view, which leaves `hovered`, `held` and `clicked` false.
    if (control.visible)
        control.clicked = ImGui::ButtonBehavior(control.box, control.id, &control.hovered, &control.held);
    return control;
}

} // namespace frontend::gui
