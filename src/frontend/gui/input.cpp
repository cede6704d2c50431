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

ImGuiKey toolkit_key(platform::KeyEvent event) {
    // Shortcuts go by the letter on the key, wherever the layout has put it.
    if (event.letter >= 'a' && event.letter <= 'z')
        return static_cast<ImGuiKey>(ImGuiKey_A + event.letter - 'a');
    for (const auto& [ours, theirs] : editing_keys)
        if (ours == event.key) return theirs;
    return ImGuiKey_None;
}

void queue_key(ImGuiIO& io, platform::KeyEvent event) {
    io.AddKeyEvent(ImGuiMod_Ctrl, event.modifiers.control);
    io.AddKeyEvent(ImGuiMod_Shift, event.modifiers.shift);
    // Escape leaves a field as it is. The toolkit would also take back what was typed.
    if (event.key == Key::Escape && event.pressed && ImGui::GetInputTextState(ImGui::GetActiveID()))
        return ImGui::ClearActiveID();
    // The toolkit repeats held keys by itself.
    if (const ImGuiKey key = toolkit_key(event); key != ImGuiKey_None && !event.repeat)
        io.AddKeyEvent(key, event.pressed);
}

} // namespace

void queue_event(Context& context, const platform::WindowEvent& event) {
    ImGuiIO& io = ImGui::GetIO();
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
                   [&](platform::FocusGained) { io.AddFocusEvent(true); },
                   [&](platform::FocusLost) { io.AddFocusEvent(false); },
                   [](platform::CloseRequested) {},
               },
               event);
}

} // namespace frontend::gui
