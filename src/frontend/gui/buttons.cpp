// The controls that are clicked: buttons, boxes, switches and drop-down lists.
#include "frontend/gui/controls.h"

#include "frontend/gui/context.h"
#include "frontend/gui/layout.h"
#include "frontend/gui/strokes.h"
#include "frontend/gui/text.h"

namespace frontend::gui {

namespace {

constexpr f32 button_padding = 12;
constexpr f32 mark_side = 18, mark_gap = 8;

// Being held counts only while the pointer is over the control, so one that is pressed and then
// left behind is painted as resting.
Color fill_of(const Control& control, Fills fills) {
    if (!control.hovered) return in_force(fills.resting);
    return in_force(control.held ? fills.held : fills.hovered);
}

Fills fills_of(Emphasis emphasis) {
    // Indexed by the number of the enum value, so the order has to stay normal, accent, quiet.
    constexpr Fills by_emphasis[] = {color::control, color::accent_control, color::quiet_control};
    return by_emphasis[static_cast<size_t>(emphasis)];
}

std::string_view on_or_off(bool on) {
    return on ? "on" : "off";
}

/// Joins three points, which are given from `middle`.
void paint_stroke(ImVec2 middle, std::array<ImVec2, 3> points, Color color, f32 width) {
    for (ImVec2& point : points) point += middle;
    stroke_line(*ImGui::GetWindowDrawList(), points, in_force(color), width);
}

void paint_tick(ImVec2 middle, Color color) {
    paint_stroke(middle, {{{-4.5f, 0}, {-1.5f, 3}, {4.5f, -3.5f}}}, color, 1.8f);
}

// While the keyboard cursor is visible, Enter belongs to the control under it, and while an item
// is active, to that item. A window's first frame is left out, since the key press that opened it
// may still count as new.
bool enter_is_free() {
    const bool keys_navigate = (ImGui::GetIO().ConfigFlags & ImGuiConfigFlags_NavEnableKeyboard) != 0;
    return !(keys_navigate && GImGui->NavCursorVisible) && !ImGui::IsAnyItemActive() &&
           ImGui::IsWindowFocused(ImGuiFocusedFlags_RootAndChildWindows) && !ImGui::IsWindowAppearing();
}

/// Whether Enter clicks the default button now.
bool clicked_by_enter() {
    if (!enter_is_free()) return false;
    // Set before the keys are read, because it tells that Enter would click, pressed or not.
    current().enter_clicks = true;
    return ImGui::IsKeyPressed(ImGuiKey_Enter, false) || ImGui::IsKeyPressed(ImGuiKey_KeypadEnter, false);
}

/// Adds a square for a tick or a dot, with a text after it; both take the click. The result's box is the
/// square.
Control add_marked(std::string_view name, bool marked, std::string_view shown) {
    // A text 90 wide wants 18 + 8 + 90 = 116. If the room is 100, the control gets 100 and the
    // text is also handed to `help`. The square keeps its 18 however narrow the room is.
    const f32 wanted = mark_side + (shown.empty() ? 0 : mark_gap + std::ceil(text_width(shown)));
    const f32 width = std::min(wanted, std::max(room(), mark_side));
    Control control = add_clickable(name, on_or_off(marked), {width, control_height});
    // The click has been tested against this full box, which the text still needs; the caller gets
    // only the square, centred in the height.
    const ImRect whole = control.box;
    control.box.Min.y += (control_height - mark_side) / 2;
    control.box.Max = control.box.Min + ImVec2(mark_side, mark_side);
    if (!control.visible) return control;

    paint_line(*ImGui::GetWindowDrawList(), shown, {}, whole.Min + ImVec2(mark_side + mark_gap, 0),
               whole.Max);
    if (width < wanted) help(shown);
    return control;
}

void paint_mark(const Control& control, bool marked, f32 rounding) {
    ImDrawList& layer = *ImGui::GetWindowDrawList();
    const auto [min, max] = control.box;
    layer.AddRectFilled(min, max, marked ? fill_of(control, color::accent_control) : in_force(color::well),
                        rounding);
    if (!marked) stroke_rect(layer, min, max, fill_of(control, color::track), rounding, 1.25f);
}

bool list_entry(std::string_view name, bool chosen) {
    constexpr f32 padding = 8, tick_room = 26;
    // A name 100 wide asks for 100 + 8 + 26 = 134, even beyond the room, which keeps the tick
    // clear of it.
    const f32 width = std::max(room(), text_width(name) + padding + tick_room);
    const Control entry = add_clickable(name, on_or_off(chosen), {width, control_height - 2});
    // Refers to the item just added, and precedes the visibility check so that a chosen entry
    // outside the view can take the first focus too.
    if (chosen) ImGui::SetItemDefaultFocus();
    if (!entry.visible) return false;

    ImDrawList& layer = *ImGui::GetWindowDrawList();
    layer.AddRectFilled(entry.box.Min, entry.box.Max, fill_of(entry, color::bare_control), 4);
    paint_line(layer, name, chosen ? style::plain.in(color::focus) : style::plain,
               entry.box.Min + ImVec2(padding, 0), entry.box.Max);
    if (chosen) paint_tick({entry.box.Max.x - tick_room / 2, entry.box.GetCenter().y}, color::focus);
    return entry.clicked;
}

/// Gives the entry that is clicked, if any.
std::optional<size_t> show_list(ImGuiID list, ImRect button, std::span<const std::string_view> choices,
                                size_t chosen) {
    constexpr ImVec2 padding(4, 4);
    const ImVec2 screen = ImGui::GetIO().DisplaySize;
    button.Expand({0, 2});
    // On a screen 600 high, a button that now reaches from 398 to 432 has 398 above and 168 below,
    // so the list may grow to 398 less the margin.
    const f32 larger_side = std::max(button.Min.y, screen.y - button.Max.y) - screen_margin;
    ImGui::SetNextWindowSizeConstraints({0, 0}, {screen.x - 2 * screen_margin, larger_side});
    // The toolkit takes the horizontal padding of a combo list from FramePadding and the vertical
    // from WindowPadding. With ItemSpacing, that makes the three that are popped below.
    for (const ImGuiStyleVar inset : {ImGuiStyleVar_WindowPadding, ImGuiStyleVar_FramePadding})
        ImGui::PushStyleVar(inset, padding);
    ImGui::PushStyleVar(ImGuiStyleVar_ItemSpacing, {0, 0});

    std::optional<size_t> clicked;
    if (ImGui::BeginComboPopup(list, button, ImGuiComboFlags_None)) {
        paint_shadow();
        for (size_t i = 0; i < choices.size(); ++i)
            if (list_entry(choices[i], i == chosen)) clicked = i;
        // Acts on the popup that is being filled, so it has to come before EndCombo.
        if (clicked) ImGui::CloseCurrentPopup();
        ImGui::EndCombo();
    }
    ImGui::PopStyleVar(3);
    return clicked;
}

} // namespace

f32 button_width(std::string_view text, f32 text_size) {
    return std::ceil(text_width(text, style::plain.sized(text_size))) + 2 * button_padding;
}

bool button(std::string_view name, ButtonLook look) {
    const Enabled scope(look.enabled);
    const std::string_view text = look.shows.value_or(shown_part(name));
    const f32 width = look.width == 0 ? std::min(button_width(text, look.text_size), room()) : look.width;
    const Control control = add_clickable(name, look.shows.value_or(""), {width, look.height});
    if (control.visible) {
        ImDrawList& layer = *ImGui::GetWindowDrawList();
        const auto [min, max] = control.box;
        const Color ink = look.emphasis == Emphasis::accent ? color::white : color::text;
        const ImVec2 inset(2, 0);
        layer.AddRectFilled(min, max, fill_of(control, fills_of(look.emphasis)), control_rounding);
        paint_line(layer, text, style::plain.sized(look.text_size).in(ink), min + inset, max - inset, 0.5f);
    }
    // Enter is tested outside the visibility check, so a default button that is scrolled away
    // still answers it. The test comes last, so a disabled button does not set `enter_clicks`.
    return control.clicked || (look.is_default && look.enabled && clicked_by_enter());
}

bool checkbox(std::string_view name, bool& ticked, Naming naming) {
    const Control control = add_marked(name, ticked, naming == Naming::shown ? name : "");
    if (!control.visible) return false;
    // Flips before the painting, so the new state shows in the frame of the click; add_marked was
    // still given the old one.
    ticked ^= control.clicked;
    paint_mark(control, ticked, 4);
    if (ticked) paint_tick(control.box.GetCenter(), color::white);
    return control.clicked;
}

// The caller moves the selection: even in the frame of the click, this paints the state it was
// given.
bool radio_button(std::string_view name, bool selected) {
    const Control control = add_marked(name, selected, name);
    if (!control.visible) return false;
    paint_mark(control, selected, mark_side / 2);
    if (selected)
        ImGui::GetWindowDrawList()->AddCircleFilled(control.box.GetCenter(), 3.5f, in_force(color::white));
    return control.clicked;
}

bool toggle(std::string_view name, bool& on) {
    constexpr ImVec2 track(34, 20);
    constexpr f32 radius = track.y / 2;
    const Control control = add_clickable(name, on_or_off(on), {fill, control_height});
    if (!control.visible) return false;
    on ^= control.clicked;

    ImDrawList& layer = *ImGui::GetWindowDrawList();
    // The track ends at the row's right edge. From its left end, the knob's centre lies at 10 when
    // off and at 34 - 10 = 24 when on.
    const ImVec2 corner(control.box.Max.x - track.x, control.box.GetCenter().y - radius);
    paint_line(layer, name, {}, control.box.Min, {corner.x - spacing.x, control.box.Max.y});
    layer.AddRectFilled(corner, corner + track, fill_of(control, on ? color::accent_control : color::track),
                        radius);
    layer.AddCircleFilled(corner + ImVec2(on ? track.x - radius : radius, radius), radius - 3,
                          in_force(on ? color::white : color::text));
    return control.clicked;
}

// `chosen` has to be a valid index on entry, so `choices` must not be empty.
bool drop_down(std::string_view name, std::span<const std::string_view> choices, size_t& chosen) {
    constexpr f32 padding = 10, arrow_room = 28;
    ImGui::BeginGroup();
    form_label(name);
    const Control control = add_clickable(name, choices[chosen], {fill, control_height});
    ImGui::EndGroup();
    if (!control.visible) return false;

    ImDrawList& layer = *ImGui::GetWindowDrawList();
    const auto [min, max] = control.box;
    layer.AddRectFilled(min, max, fill_of(control, color::control), control_rounding);
    paint_line(layer, choices[chosen], {}, min + ImVec2(padding, 0), max - ImVec2(arrow_room, 0));
    paint_stroke({max.x - arrow_room / 2, control.box.GetCenter().y}, {{{-4, -2}, {0, 2}, {4, -2}}},
                 color::weak_text, 1.5f);

    const ImGuiID list = ImHashStr("list", 0, control.id);
    if (control.clicked) ImGui::OpenPopupEx(list);
    // The popup has to be submitted in each frame to stay open, clicked or not.
    const size_t clicked = show_list(list, control.box, choices, chosen).value_or(chosen);
    // With 1 chosen and 2 clicked, the exchange gives 1 and the result is true; a click on the
    // entry already chosen gives false.
    return std::exchange(chosen, clicked) != clicked;
}

} // namespace frontend::gui
