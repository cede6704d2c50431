// Rows and lists.
#include "frontend/gui/layout.h"

#include "frontend/gui/context.h"
#include "frontend/gui/corner.h"
#include "frontend/gui/text.h"

namespace frontend::gui {

namespace {

/// Takes up this much of the layout's height, the distance to what follows included.
void skip(f32 height) {
    if (height > 0) ImGui::Dummy({0, height - ImGui::GetStyle().ItemSpacing.y});
}

} // namespace

ImVec2 screen_size() {
    return ImGui::GetIO().DisplaySize;
}

f32 room() {
    return std::max(std::floor(ImGui::GetContentRegionAvail().x), 1.0f);
}

void beside(f32 distance) {
    ImGui::SameLine(0, distance);
}

bool beside_if_fits(f32 width, f32 distance) {
    const bool fits =
        ImGui::GetItemRectMax().x + distance + width <= GImGui->CurrentWindow->ContentRegionRect.Max.x;
    if (fits) beside(distance);
    return fits;
}

void align(f32 width, f32 part) {
    ImGui::SetCursorPosX(ImGui::GetCursorPosX() + std::floor(std::max(room() - width, 0.0f) * part));
}

void gap(f32 height) {
    ImGui::SetCursorPosY(ImGui::GetCursorPosY() + height);
}

void separator() {
    constexpr f32 clearance = 6;
    ImGui::Dummy({room(), 2 * clearance + 1});
    const auto [min, max] = GImGui->LastItemData.Rect;
    // A whole number of pixels, or at 150 % some lines would be twice as thick as others.
    const f32 scale = current().canvas.scale, thickness = std::max(std::floor(scale), 1.0f) / scale;
    const f32 top = min.y + clearance;
    ImGui::GetWindowDrawList()->AddRectFilled({min.x, top}, {max.x, top + thickness}, color::outline);
}

void section(std::string_view heading) {
    separator();
    text(heading, style::heading);
    gap(2);
}

void group(const Content& content, f32 width) {
    f32& right_edge = GImGui->CurrentWindow->ContentRegionRect.Max.x;
    const f32 outer_edge = right_edge;
    if (width > 0) right_edge = ImGui::GetCursorScreenPos().x + width;
    ImGui::BeginGroup();
    // Its first row is a row of its own, also when the group stands beside something.
    GImGui->CurrentWindow->DC.IsSameLine = false;
    content();
    ImGui::EndGroup();
    right_edge = outer_edge;
}

void indented(const Content& content) {
    constexpr f32 indent = 26, guide = 8;
    const f32 left = ImGui::GetCursorScreenPos().x;
    ImGui::SetCursorPosX(ImGui::GetCursorPosX() + indent);
    group(content);
    ImGui::GetWindowDrawList()->AddRectFilled({left + guide, ImGui::GetItemRectMin().y},
                                              {left + guide + 2, ImGui::GetItemRectMax().y}, color::outline);
}

void card(Color fill, const Content& content) {
    framed({.padding = {6, 6},
            .fill = fill,
            .stroke = color::outline,
            .rounding = panel_rounding,
            .fills_row = true},
           content);
}

void scroll_area(std::string_view name, f32 max_height, const Content& content) {
    constexpr ImGuiChildFlags flags =
        ImGuiChildFlags_AutoResizeY | ImGuiChildFlags_AlwaysAutoResize | ImGuiChildFlags_NavFlattened;
    ImGui::SetNextWindowSizeConstraints({0, 0}, {FLT_MAX, max_height});
    if (ImGui::BeginChild(std::string(name).c_str(), {room(), 0}, flags)) content();
    ImGui::EndChild();
}

/// Scrolls a whole row into view: by itself, the keyboard brings only the control that it reaches. `top` is
/// where the row starts on the screen.
void show_whole_row(f32 top) {
    ImGuiWindow* const window = GImGui->CurrentWindow;
    if (GImGui->NavJustMovedToId == 0 || GImGui->NavWindow != window) return;
    const f32 reached = ImGui::WindowRectRelToAbs(window, window->NavRectRel[0]).GetCenter().y;
    const ImRect row(window->ClipRect.Min.x, top, window->ClipRect.Max.x, ImGui::GetCursorScreenPos().y);
    if (reached >= row.Min.y && reached < row.Max.y) ImGui::ScrollToBringRectIntoView(window, row);
}

void long_list(std::string_view name, size_t count, const std::function<void(size_t)>& row) {
    RowHeights& heights = current().lists[ImGui::GetID(name.data(), name.data() + name.size())];
    if (heights.width != room() || heights.of_row.size() != count)
        heights = {room(), std::vector<f32>(count)};

    const auto show = [&](size_t index) {
        const f32 top = ImGui::GetCursorScreenPos().y;
        const Identity identity(index);
        row(index);
        heights.of_row[index] = ImGui::GetCursorScreenPos().y - top;
        show_whole_row(top);
    };
    if (count == 0) return;
    // The first row is always shown: rows that were not seen yet are taken to be as high.
    show(0);
    const auto height_of = [&](size_t index) {
        return heights.of_row[index] > 0 ? heights.of_row[index] : heights.of_row[0];
    };

    // The keyboard can only move to a control that exists, so there are rows just outside the view, and
    // wherever the toolkit looks for the next place.
    const ImRect& view = GImGui->CurrentWindow->ClipRect;
    const ImRect& sought = GImGui->NavScoringRect;
    const auto is_needed = [&](f32 top, f32 bottom) {
        const f32 margin = heights.of_row[0];
        const auto near = [&](const ImRect& area) {
            return bottom >= area.Min.y - margin && top <= area.Max.y + margin;
        };
        return near(view) || (GImGui->NavMoveScoringItems && near(sought));
    };
    f32 skipped = 0;
    for (size_t index = 1; index < count; ++index) {
        const f32 top = ImGui::GetCursorScreenPos().y + skipped, bottom = top + height_of(index);
        if (!is_needed(top, bottom)) {
            skipped += height_of(index);
            continue;
        }
        skip(std::exchange(skipped, 0));
        show(index);
    }
    skip(skipped);
}

} // namespace frontend::gui
