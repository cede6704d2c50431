// Windows, with a title bar of our own painting, and the screen behind them.
#include "frontend/gui/layout.h"

#include <ranges>

#include "base/sat.h"
#include "frontend/gui/context.h"
#include "frontend/gui/strokes.h"
#include "frontend/gui/text.h"

namespace frontend::gui {

namespace {

constexpr f32 title_height = 38;
constexpr ImVec2 min_resized_size(260, 160);

/// The toolkit does not show a name that starts so. We paint the title.
std::string id_of(std::string_view name) {
    // `window` and `bring_to_front` must both build the id here, or the second would not find what
    // the first opened.
    return fmt::format("###{}", name);
}

/// Also works in a folded window, where the layout takes nothing.
bool close_button(ImGuiWindow& window, ImRect box) {
    constexpr f32 arm = 4.5f;
    const ImGuiID id = window.GetID("close");
    // Tab stops here; the arrows would jump to it from a scrolled body.
    const bool tabbing = (GImGui->NavMoveFlags & ImGuiNavMoveFlags_IsTabbing) != 0 || GImGui->NavId == id;
    ImGui::ItemAdd(box, id, nullptr, tabbing ? ImGuiItemFlags_NoNavDefaultFocus : ImGuiItemFlags_NoNav);
    list_control("Close", "", box);
    bool hovered = false, held = false;
    const bool clicked = ImGui::ButtonBehavior(box, id, &hovered, &held);

    ImDrawList& layer = *window.DrawList;
    ImGui::RenderNavCursor(box, id);
    if (hovered)
        layer.AddRectFilled(box.Min, box.Max, held ? color::bare_control.held : color::bare_control.hovered,
                            control_rounding);
    // The two diagonals of the cross, each running through the centre and 9 points wide and high.
    for (const ImVec2 half : {ImVec2(arm, arm), ImVec2(arm, -arm)}) {
        const ImVec2 ends[] = {box.GetCenter() - half, box.GetCenter() + half};
        stroke_line(layer, ends, hovered ? color::strong_text : color::weak_text, 1.5f);
    }
    return clicked;
}

void decorate(ImGuiWindow& window, std::string_view title, bool* open) {
    constexpr f32 inset = 6;
    paint_shadow();
    // The clipping of the content would cut off the title bar, so the whole screen is opened for
    // painting.
    ImGui::PushClipRect({0, 0}, screen_size(), false);
    const ImRect bar = window.TitleBarRect();
    // A square: in a bar of 38 points, an inset of 6 leaves 26 each way.
    const ImRect close({bar.Max.x - title_height + inset, bar.Min.y + inset}, bar.Max - ImVec2(inset, inset));
    paint_line(*window.DrawList, title, style::strong.sized(14), bar.Min + ImVec2(window_padding.x, 0),
               {open ? close.Min.x : close.Max.x, bar.Max.y});
    if (open && close_button(window, close)) *open = false;
    ImGui::PopClipRect();
}

/// Whether the user has moved or resized the window on a screen of this size.
bool placed_by_user(ImGuiWindow& window) {
    // Held means dragged, or resized by a border (-1 is none) or by one of the two lower corners.
    bool is_held = GImGui->MovingWindow == &window || window.ResizeBorderHeld != -1;
    for (const int corner : {0, 1})
        is_held |= GImGui->ActiveId == ImGui::GetWindowResizeCornerID(&window, corner);

    std::map<ImGuiID, ImVec2>& placed_on = current().windows_placed_on;
    // Noted before the comparison, so a window that is being held keeps its place even if the
    // screen changes size meanwhile. Otherwise a new size drops the entry for good: a window
    // dragged at 1280x720 is centred again at 1920x1080, and stays so after a return to 1280x720.
    if (is_held) placed_on[window.ID] = screen_size();
    if (placed_on.contains(window.ID) && placed_on[window.ID] != screen_size()) placed_on.erase(window.ID);
    return placed_on.contains(window.ID);
}

// Sets size and position for the coming `Begin`, so it must run before it. `before` is the window
// as the last frame left it, or null if there has been none.
void place_next(const WindowLook& look, ImGuiWindow* before) {
    const ImVec2 largest = ImMax(screen_size() - ImVec2(screen_margin, screen_margin) * 2, {1, 1});
    // An automatic height shows a scrollbar only when the content is too tall, which is known from
    // the last frame. The extra width keeps the bar from narrowing the content.
    const bool scrolls = look.height > 0 || (before && before->ScrollbarY);
    const f32 width = std::min(
        look.width + 2 * window_padding.x + (scrolls ? ImGui::GetStyle().ScrollbarSize : 0), largest.x);
    // A given height makes the window resizable; on a tiny screen the minimum shrinks along, so
    // that it never exceeds the maximum. Without one the width is fixed and the height follows the
    // content up to the screen's limit.
    if (look.height > 0)
        ImGui::SetNextWindowSizeConstraints(ImMin(min_resized_size, largest), largest);
    else
        ImGui::SetNextWindowSizeConstraints({width, 0}, {width, largest.y});

    // The limits above still hold for a window that the user placed; only its size and position
    // are left alone. Any other is centred anew every frame.
    if (before && placed_by_user(*before)) return;
    if (look.height > 0) ImGui::SetNextWindowSize({width, std::min(look.height, largest.y)});
    ImGui::SetNextWindowPos(screen_size() / 2, ImGuiCond_Always, {0.5f, 0.5f});
}

/// After the content of a window that scrolls: lets its last row come out from under the corner area.
void leave_room_for_corner(const ImGuiWindow& window) {
    const ImGuiWindow* corner = current().corner;
    if (!window.ScrollbarY || !corner || !corner->WasActive || !corner->Rect().Overlaps(window.Rect()))
        return;
    // If the window ends at 700, the padding is 10 and the corner area starts at 640, this adds 50
    // points to scroll. A corner area that starts below the content's end adds none.
    ImGui::Dummy({0, std::max(window.Rect().Max.y - window_padding.y - corner->Pos.y, 0.0f)});
}

/// Keeps the picture's proportions; what does not fit is cut off on both sides alike.
void paint_covering(const TextureInfo& picture, ImVec2 min, ImVec2 max, f32 opacity) {
    const f32 area_shape = (max.x - min.x) / std::max(max.y - min.y, 1.0f);
    const f32 picture_shape = static_cast<f32>(picture.width) / picture.height;
    // The part of the picture to show, in texture coordinates. A 400x240 picture (1.667) in a
    // 1600x900 area (1.778) gives (1, 0.9375), so the rows from 0.03125 to 0.96875 are seen.
    const ImVec2 shown = area_shape <= picture_shape ? ImVec2(area_shape / picture_shape, 1)
                                                     : ImVec2(1, picture_shape / area_shape);
    const ImVec2 whole(1, 1);
    ImGui::GetBackgroundDrawList()->AddImage(
        picture.id, min, max, (whole - shown) / 2, (whole + shown) / 2,
        with_alpha(color::white, base::sat<u8>(std::round(opacity * 255))));
}

/// Gives the keyboard to the window in front, unless another that is not covered has it, or something is
/// being typed or dragged.
void give_keyboard_to_front(ImGuiWindow* front) {
    // The focus may be in a scrolling part, but `covered` lists whole windows, hence the root.
    // That list must already be this frame's.
    const ImGuiWindow* focused = GImGui->NavWindow ? GImGui->NavWindow->RootWindow : nullptr;
    const bool is_in_use = ImGui::IsAnyItemActive() || (focused && !current().is_covered(*focused));
    if (front && !is_in_use) ImGui::FocusWindow(front);
}

/// The layer that is painted last: each part of a window that scrolls has one of its own.
ImDrawList& top_layer_of(const ImGuiWindow& window) {
    for (const ImGuiWindow* part : window.DC.ChildWindows | std::views::reverse)
        if (!part->Hidden) return top_layer_of(*part);
    return *window.DrawList;
}

} // namespace

void window(const WindowLook& look, const Content& content) {
    const std::string id = id_of(look.name);
    const std::string_view title = look.title.empty() ? look.name : look.title;
    const Titled titled(title);
    ImGuiWindowFlags flags = look.height > 0 ? ImGuiWindowFlags_None : ImGuiWindowFlags_AlwaysAutoResize;
    if (!look.open) flags |= ImGuiWindowFlags_NoMove | ImGuiWindowFlags_NoCollapse;
    if (look.on_top && is_typing()) flags |= ImGuiWindowFlags_NoFocusOnAppearing;

    // Looked up before `Begin`, while it still has the last frame's state: whether it was shown
    // and whether it scrolled.
    ImGuiWindow* const before = ImGui::FindWindowByName(id.c_str());
    place_next(look, before);
    // A window that scrolls only for want of room opens at its top, whatever was last reached in it.
    if (before && !before->WasActive && look.height == 0) ImGui::SetNextWindowScroll({0, 0});
    ImGui::SetNextWindowCollapsed(false, ImGuiCond_Appearing);
    // The title bar is as high as the font plus twice this padding: a font of 16 gets 11, which
    // makes 38. It is popped right after `Begin` so that the controls inside keep their own
    // padding.
    ImGui::PushStyleVarY(ImGuiStyleVar_FramePadding, (title_height - ImGui::GetFontSize()) / 2);
    const bool unfolded = ImGui::Begin(id.c_str(), nullptr, flags);
    ImGui::PopStyleVar();

    ImGuiWindow& window = *GImGui->CurrentWindow;
    if (look.on_top) {
        ImGui::BringWindowToDisplayFront(&window);
        current().on_top = window.ID;
    }
    if (unfolded) {
        content();
        leave_room_for_corner(window);
    }
    // Also runs for a folded window, whose title bar remains, and comes after the content so that
    // it is painted over it.
    decorate(window, title, look.open);
    // `closed_by_escape` reads the current window, so this must come before `End`. Windows without
    // `open` never get as far as registering there.
    if (look.open && (closed_by_escape() || current().screen_clicked)) *look.open = false;
    ImGui::End();
}

// The start time lives in the current window's storage and begins anew when the window appears. A
// key press during the wait restarts it: with 0.5 seconds, a window that appears at 10.0 and sees
// a key at 10.3 is ready at 10.8. Once ready, keys no longer matter.
bool was_seen_for(f32 seconds) {
    const auto now = static_cast<f32>(ImGui::GetTime());
    f32& since = *ImGui::GetStateStorage()->GetFloatRef(ImGui::GetID("since"), now);
    if (ImGui::IsWindowAppearing()) since = now;
    if (now - since >= seconds) return true;
    if (current().key_pressed) since = now;
    // `Begin` sets the flags afresh each frame, so keyboard navigation returns by itself once the
    // wait is over.
    GImGui->CurrentWindow->RootWindow->Flags |= ImGuiWindowFlags_NoNavInputs;
    return false;
}

bool closed_by_escape() {
    const ImGuiID window = GImGui->CurrentWindow->RootWindow->ID;
    // Registers on every call, whatever the answer. A call from a child window counts for its
    // root.
    current().closable.push_back(window);
    return current().closing == window;
}

void bring_to_front(std::string_view name) {
    ImGuiWindow* const window = ImGui::FindWindowByName(id_of(name).c_str());
    // Does nothing for a window that was not shown in the last frame.
    if (!window || !window->WasActive) return;
    window->Collapsed = false;
    ImGui::FocusWindow(window);
}

// Must run after the frame's windows, as it goes by which are active and paints over their
// content. The toolkit keeps them from back to front, so the reversed walk meets the front one
// first. Folded windows are passed over as the front, but are dimmed if they lie behind it.
void dim_covered_windows() {
    constexpr ImGuiWindowFlags lesser =
        ImGuiWindowFlags_ChildWindow | ImGuiWindowFlags_Popup | ImGuiWindowFlags_Tooltip;
    std::vector<const ImGuiWindow*>& covered = current().covered;
    covered.clear();
    ImGuiWindow* front = nullptr;
    for (ImGuiWindow* window : GImGui->Windows | std::views::reverse) {
        if (!window->Active || window->Hidden || window->IsFallbackWindow || (window->Flags & lesser) != 0)
            continue;
        if (front) {
            covered.push_back(window);
            ImDrawList& layer = top_layer_of(*window);
            layer.PushClipRectFullScreen();
            layer.AddRectFilled(window->Pos, window->Pos + window->Size, color::dimming,
                                window->WindowRounding);
            layer.PopClipRect();
        } else if (!window->Collapsed) {
            front = window;
        }
    }
    give_keyboard_to_front(front);
}

void veil_game() {
    ImGui::GetBackgroundDrawList()->AddRectFilled({0, 0}, screen_size(), color::veil);
}

void screen(const Screen& parts) {
    constexpr ImVec2 bar_padding(14, 6), body_padding(8, 8);
    constexpr ImGuiWindowFlags flags = ImGuiWindowFlags_NoDecoration | ImGuiWindowFlags_NoMove |
                                       ImGuiWindowFlags_NoBackground | ImGuiWindowFlags_NoScrollWithMouse |
                                       ImGuiWindowFlags_NoBringToFrontOnFocus |
                                       ImGuiWindowFlags_NoFocusOnAppearing;
    const Titled titled(parts.name);
    const ImVec2 size = screen_size();
    ImGui::SetNextWindowPos({0, 0});
    ImGui::SetNextWindowSize(size + ImVec2(1, 1));
    // Popped right after `Begin`, so these hold for the full-screen window alone and not for what
    // is shown in it.
    ImGui::PushStyleVar(ImGuiStyleVar_WindowPadding, {0, 0});
    ImGui::PushStyleVar(ImGuiStyleVar_WindowBorderSize, 0);
    ImGui::PushStyleVar(ImGuiStyleVar_WindowRounding, 0);
    // Only the body is paged through: the bar would stop each way up.
    const bool is_paging = (GImGui->NavMoveFlags & ImGuiNavMoveFlags_IsPageMove) != 0;
    ImGui::Begin(std::string(parts.name).c_str(), nullptr,
                 is_paging ? flags | ImGuiWindowFlags_NoNavInputs : flags);
    ImGui::PopStyleVar(3);

    ImGui::SetCursorPos(bar_padding);
    group(parts.bar, size.x - 2 * bar_padding.x);
    // Reads the group that was just shown, so nothing may come between. If it ends at 40, the bar
    // is 46 high, the outline takes the next point and the body starts at 47.
    const f32 bar_height = ImGui::GetItemRectMax().y + bar_padding.y;
    const ImVec2 body(0, bar_height + 1), end = size + ImVec2(1, 1);
    ImDrawList& behind = *ImGui::GetBackgroundDrawList();
    behind.AddRectFilled({0, 0}, {end.x, body.y}, color::bar);
    behind.AddRectFilled({0, bar_height}, {end.x, body.y}, color::outline);
    behind.AddRectFilled(body, end, color::backdrop);
    if (parts.picture) paint_covering(*parts.picture, body, size, parts.picture_opacity);

    ImGui::SetCursorPos(body);
    ImGui::PushStyleVar(ImGuiStyleVar_WindowPadding, body_padding);
    const bool visible =
        ImGui::BeginChild("body", ImMax(size - body, {1, 1}),
                          ImGuiChildFlags_AlwaysUseWindowPadding | ImGuiChildFlags_NavFlattened);
    ImGui::PopStyleVar();
    if (visible) parts.body();
    // Needed even if the body is not visible, as is `End`.
    ImGui::EndChild();
    ImGui::End();
}

} // namespace frontend::gui
