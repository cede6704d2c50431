// The controls that are typed into or dragged: text, numbers and sliders.
#include "frontend/gui/controls.h"

#include <misc/cpp/imgui_stdlib.h>

#include "frontend/gui/context.h"
#include "frontend/gui/layout.h"
#include "frontend/gui/text.h"

namespace frontend::gui {

namespace {

/// The width of the number beside a slider's bar.
constexpr f32 readout_width = 52;

/// The toolkit shows nothing of a name that starts so.
std::string hidden(std::string_view name) {
    return fmt::format("##{}", name);
}

/// Called after one of the toolkit's own fields, to list it and paint its outline.
void finish_field(std::string_view name, std::string_view value) {
    const ImRect box = GImGui->LastItemData.Rect;
    list_control(name, value, box);
    const Color ring = ImGui::IsItemActive() ? color::accent : color::outline;
    ImGui::GetWindowDrawList()->AddRect(box.Min, box.Max, in_force(ring), control_rounding);
}

size_t character_count(std::string_view text) {
    return ImTextCountCharsFromUtf8(text.data(), text.data() + text.size());
}

struct TypingRules {
    size_t limit = 0;
    std::u16string_view keys;
};

/// Leaves out characters that are not keys, and takes back what was typed or pasted beyond the limit.
int keep_to_rules(ImGuiInputTextCallbackData* edit) {
    const auto& [limit, keys] = *static_cast<const TypingRules*>(edit->UserData);
    if (edit->EventFlag == ImGuiInputTextFlags_CallbackCharFilter)
        return !keys.empty() && std::ranges::find(keys, edit->EventChar) == keys.end();
    const char* const cursor = edit->Buf + edit->CursorPos;
    const char* start = cursor;
    for (size_t count = character_count(edit->Buf); count > limit && start != edit->Buf; --count)
        start = ImTextFindPreviousUtf8Codepoint(edit->Buf, start);
    if (start != cursor) edit->DeleteChars(start - edit->Buf, cursor - start);
    return 0;
}

/// Called just before the field. If the field is being typed into, the toolkit has a copy of the text, which
/// is renewed.
void give_keyboard_to(ImGuiID field, const std::string& text) {
    ImGuiInputTextState* typing = ImGui::GetActiveID() == field ? ImGui::GetInputTextState(field) : nullptr;
    if (!typing) {
        // What is still held down was pressed for something else.
        ImGui::GetIO().ClearInputKeys();
        ImGui::SetKeyboardFocusHere();
    } else if (typing->TextA.Data != text) {
        typing->ReloadUserBufAndSelectAll();
    }
}

bool edit_line(const std::string& id, std::string& text, const FieldLook& look, f32 width) {
    // A text that came too long can still be shortened one character at a time.
    TypingRules rules{std::max(look.max_characters.value_or(SIZE_MAX), character_count(text)), look.keys};
    const ImGuiInputTextFlags flags =
        ImGuiInputTextFlags_CallbackEdit | ImGuiInputTextFlags_CallbackCharFilter |
        ImGuiInputTextFlags_EnterReturnsTrue | (look.password ? ImGuiInputTextFlags_Password : 0);
    ImGui::GetIO().ConfigInputTextEnterKeepActive = look.keeps_focus;
    ImGui::SetNextItemWidth(width);
    const bool entered = ImGui::InputTextWithHint(id.c_str(), std::string(look.hint).c_str(), &text, flags,
                                                  keep_to_rules, &rules);
    ImGui::GetIO().ConfigInputTextEnterKeepActive = false;
    return entered;
}

void edit_lines(const std::string& id, std::string& text, const FieldLook& look, f32 width) {
    const ImVec2 padding = ImGui::GetStyle().FramePadding, corner = ImGui::GetCursorScreenPos() + padding;
    const f32 line = ImGui::GetFontSize();
    const ImVector<ImGuiWindow*>& parts = GImGui->CurrentWindow->DC.ChildWindows;
    const int parts_before = parts.size();
    ImGui::InputTextMultiline(id.c_str(), &text, {width, look.rows * line + 2 * padding.y});
    const bool in_view = parts.size() > parts_before;
    if (!in_view || !text.empty()) return;

    // The toolkit has no hint for such a box, which is a window of its own and covers ours.
    ImDrawList& box = *parts.back()->DrawList;
    const TextStyle hint{.face = look.face, .color = ImGui::GetColorU32(ImGuiCol_TextDisabled)};
    paint_line(box, look.hint, hint, corner, corner + ImVec2(width - 2 * padding.x, line));
}

/// Moves `value` as the user drags the bar or presses the arrows. The bar's width leaves `reserved` free.
template <class T> bool slide(std::string_view name, T& value, T min, T max, f32 reserved) {
    constexpr f32 knob_radius = 7, bar_height = 4;
    constexpr bool whole = std::is_integral_v<T>;
    const Control control = add_control(name, fmt::to_string(value), {room() - reserved, control_height});
    if (!control.visible) return false;

    const bool hovered = ImGui::ItemHoverable(control.box, control.id, GImGui->LastItemData.ItemFlags);
    if ((hovered && ImGui::IsMouseClicked(ImGuiMouseButton_Left)) || GImGui->NavActivateId == control.id) {
        ImGui::SetActiveID(control.id, GImGui->CurrentWindow);
        ImGui::SetFocusID(control.id, GImGui->CurrentWindow);
        ImGui::FocusWindow(GImGui->CurrentWindow);
        GImGui->ActiveIdUsingNavDirMask |= 1 << ImGuiDir_Left | 1 << ImGuiDir_Right;
    }
    ImRect grab;
    const bool moved =
        ImGui::SliderBehavior(control.box, control.id, whole ? ImGuiDataType_U32 : ImGuiDataType_Float,
                              &value, &min, &max, whole ? "%u" : "%.3f", ImGuiSliderFlags_None, &grab);

    const f32 part = static_cast<f32>(value > min ? std::min(value, max) - min : 0) / (max - min);
    const f32 middle = control.box.GetCenter().y;
    const ImVec2 knob(ImLerp(control.box.Min.x + knob_radius, control.box.Max.x - knob_radius, part), middle);
    const ImVec2 start(control.box.Min.x, middle - bar_height / 2);
    const ImVec2 end(control.box.Max.x, middle + bar_height / 2);
    ImDrawList& layer = *ImGui::GetWindowDrawList();
    // The three parts do not overlap, or they would shine through each other while disabled.
    if (knob.x - knob_radius > start.x)
        layer.AddRectFilled(start, {knob.x - knob_radius + 1, end.y}, in_force(color::accent), bar_height);
    if (knob.x + knob_radius < end.x)
        layer.AddRectFilled({knob.x + knob_radius - 1, start.y}, end, in_force(color::track.resting),
                            bar_height);
    layer.AddCircleFilled(knob, knob_radius,
                          in_force(hovered || ImGui::IsItemActive() ? color::white : color::text));
    return moved;
}

} // namespace

void form_label(std::string_view text) {
    const f32 left = ImGui::GetCursorPosX(), column = std::floor(std::min(room() * 0.45f, 160.0f));
    label(text, {}, column - spacing.x);
    ImGui::SameLine();
    ImGui::SetCursorPosX(left + column);
}

bool slider(std::string_view name, u32& value, Range range) {
    const u32 before = value;
    ImGui::BeginGroup();
    form_label(name);

    // What is dragged but not yet set waits in the window's own storage.
    constexpr int nothing = -1;
    const ImGuiID key = ImGui::GetID(name.data(), name.data() + name.size());
    const int waiting = ImGui::GetStateStorage()->GetInt(key, nothing);
    u32 shown = waiting == nothing ? value : waiting;
    const bool moved = slide(name, shown, range.min, range.max, readout_width + spacing.x);
    const bool waits = range.sets_on_release && ImGui::IsItemActive() && (moved || waiting != nothing);
    ImGui::GetStateStorage()->SetInt(key, waits ? static_cast<int>(shown) : nothing);

    ImGui::SameLine();
    number_field(fmt::format("{} number", name), shown, range, readout_width);
    if (!waits) value = shown;
    ImGui::EndGroup();
    return value != before;
}

bool slider(std::string_view name, f32& value, std::string_view shown) {
    form_label(name);
    const bool moved = slide(name, value, 0.0f, 1.0f, shown.empty() ? 0 : readout_width + spacing.x);
    if (shown.empty()) return moved;
    ImGui::SameLine();
    centered_label(shown, {}, readout_width);
    return moved;
}

bool number_field(std::string_view name, u32& value, Range range, f32 width) {
    constexpr f32 steps_per_point = 0.25f;
    ImGui::SetNextItemWidth(width == fill ? room() : width);
    const bool changed =
        ImGui::DragScalar(hidden(name).c_str(), ImGuiDataType_U32, &value, steps_per_point, &range.min,
                          &range.max, range.format, ImGuiSliderFlags_AlwaysClamp);
    if (ImGui::IsItemHovered() && !ImGui::TempInputIsActive(ImGui::GetItemID()))
        ImGui::SetMouseCursor(ImGuiMouseCursor_ResizeEW);
    finish_field(name, fmt::to_string(value));
    return changed;
}

bool fits_field(std::string_view text) {
    return text.find('\n') == text.npos && text_width(text) <= room() - 2 * ImGui::GetStyle().FramePadding.x;
}

bool text_field(std::string_view name, std::string& text, FieldLook look) {
    const f32 width = look.width == fill ? room() : std::min(look.width, room());
    const ImGuiID id = ImGui::GetID(hidden(name).c_str());
    if (look.takes_focus) give_keyboard_to(id, text);
    ImGui::PushFont(current().fonts[static_cast<size_t>(look.face)], 0);
    // The field's own ring shows that it has the keyboard.
    ImGui::PushStyleColor(ImGuiCol_NavCursor, ImGui::GetActiveID() == id ? color::none : color::focus);
    bool entered = false;
    if (look.rows > 1)
        edit_lines(hidden(name), text, look, width);
    else
        entered = edit_line(hidden(name), text, look, width);
    ImGui::PopStyleColor();
    ImGui::PopFont();
    finish_field(name, text);
    return entered;
}

} // namespace frontend::gui
