// What the files of this folder share: the state behind a `Gui`, and the toolkit's inner workings. No other
// folder includes it.
#pragma once

#include <algorithm>
#include <map>

#include <imgui_internal.h>

#include "frontend/gui/canvas.h"
#include "frontend/gui/fonts.h"
#include "frontend/gui/texture_store.h"
#include "frontend/host_clock.h"

namespace frontend::gui {

/// The heights of a long list's rows, as far as they have been seen at this width; 0 for the others.
struct RowHeights {
    f32 width = 0;
    std::vector<f32> of_row;
};

struct Context {
    std::unique_ptr<ImGuiContext, decltype(&ImGui::DestroyContext)> toolkit{ImGui::CreateContext(),
                                                                            ImGui::DestroyContext};
    Fonts fonts{};
    TextureStore textures;

    Canvas canvas;
    std::optional<Instant> last_frame;
    /// In points, as of the last event.
    ImVec2 cursor{-FLT_MAX, -FLT_MAX};
    /// The text that is pasted last, kept here because the toolkit only borrows it.
    std::string pasted;
    std::map<ImGuiID, RowHeights> lists;
    /// The windows that the user has moved or resized, with the size that the screen had.
    std::map<ImGuiID, ImVec2> windows_placed_on;
    /// The windows that Escape closes, and the one that closes in this frame.
    std::vector<ImGuiID> closable;
    std::optional<ImGuiID> closing;
    /// Whether any key was pressed since the last frame.
    bool key_pressed = false;
    /// Whether Enter would click a default button.
    bool enter_clicks = false;
    /// The windows that lie dimmed behind another.
    std::vector<const ImGuiWindow*> covered;
    /// The window that nothing covers, while it is there.
    std::optional<ImGuiID> on_top;
    /// Whether a click on the screen behind all windows closes those that have a cross.
    bool screen_clicked = false;
    /// The last corner area that took input, if any. The toolkit keeps its windows to its own end.
    const ImGuiWindow* corner = nullptr;

    bool listing = false;
    std::string window_title;
    std::vector<Element> elements;

    bool is_covered(const ImGuiWindow& window) const {
        return std::ranges::count(covered, window.RootWindow) != 0;
    }
};

/// The context of the frame that is running.
inline Context& current() {
    return *static_cast<Context*>(ImGui::GetIO().UserData);
}

/// Whether a field has the keyboard.
inline bool is_typing() {
    return ImGui::GetInputTextState(ImGui::GetActiveID()) != nullptr;
}

/// While it lives, elements are listed as parts of the window with this title.
class Titled {
public:
    explicit Titled(std::string_view title) { current().window_title = title; }
    Titled(const Titled&) = delete;
    ~Titled() { current().window_title.clear(); }
};

// These two do nothing unless the frame is `listing`.
void list_text(std::string_view text, ImRect box);
void list_control(std::string_view name, std::string_view value, ImRect box);

/// Paints a shadow around the window, list or help that is being filled.
void paint_shadow();

/// The colour as it is painted now: faded while controls are disabled.
inline Color in_force(Color color) {
    return ImGui::GetColorU32(color);
}

/// A place in the layout, and what the user does to it in this frame.
struct Control {
    ImGuiID id = 0;
    ImRect box;
    /// False when it is scrolled away, and nothing needs painting.
    bool visible = false;
    bool hovered = false, held = false, clicked = false;
};

/// The part of a control's name that is shown.
inline std::string_view shown_part(std::string_view name) {
    return name.substr(0, name.find("###"));
}

/// A control that takes no input by itself. Its name is also its identity.
Control add_control(std::string_view name, std::string_view value, ImVec2 size);

/// A control that is clicked, by the mouse or from the keyboard.
Control add_clickable(std::string_view name, std::string_view value, ImVec2 size);

} // namespace frontend::gui
