// Where things stand: windows, rows and lists. Within a window each thing goes below the one before, unless
// `beside` is called between them.
#pragma once

#include <functional>
#include <string_view>

#include "frontend/gui/texture.h"
#include "frontend/gui/theme.h"

namespace frontend::gui {

using Content = std::function<void()>;

// Windows

struct WindowLook {
    /// Tells the window from others. Also its title, unless `title` is set.
    std::string_view name;
    std::string_view title;
    /// The width of the content. On a small screen the window gets less.
    f32 width = 380;
    /// With a height, the user can resize the window; without one, it fits its content. It scrolls when the
    /// screen is lower.
    f32 height = 0;
    /// If this is set, the window can be moved, folded and closed; closing clears the flag.
    bool* open = nullptr;
    /// Whether no other window may cover this one. It comes unasked, so a field that is being typed into
    /// keeps the keyboard, except for Enter.
    bool on_top = false;
};

/// The window is in the middle of the screen until the user moves it.
void window(const WindowLook& look, const Content& content);

/// Whether the window has been there for this many seconds while no key was pressed. Until then it takes no
/// keys. Ask this in each frame, within the window.
bool was_seen_for(f32 seconds);

/// Whether Escape closes the window now. Ask this in each frame, within the window. A window with `open` does
/// so itself.
bool closed_by_escape();

/// Unfolds the window of that name and puts it before the others. One that is not open will open there
/// anyway.
void bring_to_front(std::string_view name);

/// Call this at a frame's end. It darkens everything behind the window in front, and keeps clicks from the
/// controls there.
void dim_covered_windows();

/// Darkens the console's screens.
void veil_game();

/// The whole screen, behind all windows: a bar along the top, and a body that scrolls.
struct Screen {
    std::string_view name;
    Content bar, body;
    /// Null, or the picture behind the body.
    const TextureInfo* picture = nullptr;
    f32 picture_opacity = 1;
};

void screen(const Screen& parts);

ImVec2 screen_size();

// Rows

/// The width that is still free in the row.
f32 room();

void beside(f32 distance = spacing.x);

/// Does what `beside` does if there is room. If not, the next thing starts a new row, and the answer is
/// false.
bool beside_if_fits(f32 width, f32 distance = spacing.x);

/// Leaves so much of the row free that what follows, `width` in all, stands at its right end (1) or in its
/// middle (0.5).
void align(f32 width, f32 part = 1);

/// Leaves more than the usual distance to what follows.
void gap(f32 height);

void separator();

/// A separator, and the heading of what follows.
void section(std::string_view heading);

/// The content counts as one thing, and can stand beside another. With a width, its rows end there.
void group(const Content& content, f32 width = 0);

/// Indents the content behind a guide line.
void indented(const Content& content);

/// The card takes up the whole row, and has an outline.
void card(Color fill, const Content& content);

// Lists

/// The area is as high as its content; beyond `max_height` it scrolls.
void scroll_area(std::string_view name, f32 max_height, const Content& content);

/// Shows only the rows that are in view, so that its cost does not grow with `count`. Each row is an
/// `Identity` of its own, and as high as it likes.
void long_list(std::string_view name, size_t count, const std::function<void(size_t)>& row);

// Scopes

/// While an `Enabled` of false lives, controls are greyed and take no input.
class Enabled {
public:
    explicit Enabled(bool enabled) { ImGui::BeginDisabled(!enabled); }
    Enabled(const Enabled&) = delete;
    ~Enabled() { ImGui::EndDisabled(); }
};

/// While it lives, controls differ from their namesakes elsewhere.
class Identity {
public:
    explicit Identity(size_t number) { ImGui::PushID(static_cast<int>(number)); }
    Identity(const Identity&) = delete;
    ~Identity() { ImGui::PopID(); }
};

/// While it lives, neighbours keep this distance.
class Spacing {
public:
    explicit Spacing(ImVec2 distance) { ImGui::PushStyleVar(ImGuiStyleVar_ItemSpacing, distance); }
    Spacing(const Spacing&) = delete;
    ~Spacing() { ImGui::PopStyleVar(); }
};

} // namespace frontend::gui
