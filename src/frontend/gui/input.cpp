#include "frontend/gui/input.h"

#include "frontend/gui/context.h"

namespace frontend::gui {

namespace {

using platform::Key;

constexpr std::pair<Key, ImGuiKey> editing_keys[] = {
    {Key::Tab, ImGuiKey_Tab},
    {Key::ArrowLeft, ImGuiKey_LeftArrow},
    {Key::ArrowRight, ImGuiKey_RightArrow},
    {Key::ArrowUp, ImGuiKey_UpArrow},
    {Key::ArrowDown, ImGuiKey_DownArrow},
    {Key::PageUp, ImGuiKey_PageUp},
    {Key::PageDown, ImGuiKey_PageDown},
    {Key::Home, ImGuiKey_Home},
    {Key::End, ImGuiKey_End},
    {Key::Insert, ImGuiKey_Insert},
    {Key::Delete, ImGuiKey_Delete},
    {Key::Backspace, ImGuiKey_Backspace},
    {Key::Space, ImGuiKey_Space},
    {Key::Enter, ImGuiKey_Enter},
    {Key::NumpadEnter, ImGuiKey_KeypadEnter},
    {Key::Escape, ImGuiKey_Escape},
};

/// Shortcuts go by the letter on the key, wherever the layout has put it. The release follows at once: the
/// toolkit then ends its frame before it, and so before Control can be let go too.
void queue_shortcut(ImGuiIO& io, char letter) {
    for (const bool down : {true, false})
        io.AddKeyEvent(static_cast<ImGuiKey>(ImGuiKey_A + letter - 'a'), down);
}

/// Makes Page Down and the like start in the part that scrolls. The toolkit would go on from the control that
/// was reached last, which may be elsewhere in the window, or scrolled away.
void start_paging_in_view(Key key) {
    constexpr Key paging[] = {Key::PageUp, Key::PageDown, Key::Home, Key::End};
    if (std::ranges::count(paging, key) == 0 || !GImGui->NavWindow || is_typing()) return;
    for (ImGuiWindow* part : GImGui->NavWindow->DC.ChildWindows)
        if ((part->ChildFlags & ImGuiChildFlags_NavFlattened) != 0) ImGui::FocusWindow(part);

    ImGuiWindow* const window = GImGui->NavWindow;
    ImRect& reached = window->NavRectRel[ImGuiNavLayer_Main];
    if (!reached.IsInverted()) reached.ClipWithFull(ImGui::WindowRectAbsToRel(window, window->InnerRect));
}

/// Whether the key is for the message in front, while a field that lies behind it is being typed into.
bool is_for_message(Key key) {
    return (key == Key::Enter || key == Key::NumpadEnter) && current().on_top && is_typing() &&
           current().is_covered(*GImGui->ActiveIdWindow);
}

void queue_key(ImGuiIO& io, platform::KeyEvent event) {
    io.AddKeyEvent(ImGuiMod_Ctrl, event.modifiers.control);
    io.AddKeyEvent(ImGuiMod_Shift, event.modifiers.shift);
    if (event.pressed && event.modifiers.control && event.letter != 0)
        return queue_shortcut(io, event.letter);
    // Escape leaves a field as it is. The toolkit would also take back what was typed.
    if (event.pressed && event.key == Key::Escape && is_typing()) return ImGui::ClearActiveID();
    // The toolkit repeats held keys by itself.
    if (event.repeat) return;
    if (event.pressed && is_for_message(event.key)) {
        current().closing = current().on_top;
        return;
    }
    if (event.pressed) start_paging_in_view(event.key);
    for (const auto& [ours, theirs] : editing_keys)
        if (ours == event.key) io.AddKeyEvent(theirs, event.pressed);
}

} // namespace

void queue_event(Context& context, const platform::WindowEvent& event) {
    ImGuiIO& io = ImGui::GetIO();
    if (const auto* key = std::get_if<platform::KeyEvent>(&event)) context.key_pressed |= key->pressed;
    const auto move_to = [&](ImVec2 point) {
        context.cursor = point;
        io.AddMousePosEvent(point.x, point.y);
    };
    std::visit(overloaded{
                   [&](platform::KeyEvent key) { queue_key(io, key); },
                   [&](const platform::TextTyped& typed) { io.AddInputCharactersUTF8(typed.text.c_str()); },
                   [&](platform::CursorMoved to) { move_to(ImVec2(to.x, to.y) / context.canvas.scale); },
                   [&](platform::CursorLeft) {
                       if (!ImGui::IsAnyMouseDown()) move_to({-FLT_MAX, -FLT_MAX});
                   },
                   [&](platform::MouseButtonEvent mouse) {
                       const bool left = mouse.button == platform::MouseButton::left;
                       io.AddMouseButtonEvent(left ? ImGuiMouseButton_Left : ImGuiMouseButton_Right,
                                              mouse.pressed);
                   },
                   [&](platform::WheelTurned wheel) { io.AddMouseWheelEvent(-wheel.right, wheel.up); },
                   [&](platform::FocusGained) {
                       io.AddFocusEvent(true);
                       // A click that brings our window back closes nothing in it.
                       GImGui->LastActiveIdTimer = 0;
                   },
                   [&](platform::FocusLost) { io.AddFocusEvent(false); },
                   [](platform::Exposed) {},
                   [](const platform::MonitorEntered&) {},
                   [](platform::CloseRequested) {},
               },
               event);
}

} // namespace frontend::gui
