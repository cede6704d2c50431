// The toolkit's side of the menus (Dear ImGui): it is given the window's events, runs one frame of widgets,
// and turns them into what a presenter paints. Main thread only.
//
//   theme.h    colours, type and spacing       text.h      paragraphs, labels, badges, help
//   layout.h   windows, rows, lists            controls.h  buttons, choices, sliders, fields
//   images.h   icons and pictures              toolbar.h   rows of buttons
//
// Widgets measure in points, and exist only inside `Gui::run_frame`.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "display/screen_layout.h"
#include "display/screen_types.h"
#include "frontend/host_clock.h"
#include "platform/events.h"
#include "platform/window.h"

namespace frontend::gui {

/// What is painted on.
struct Canvas {
    platform::PixelSize size;
    /// Pixels to a point.
    f32 scale = 1;
};

/// A control or a text of the last frame, as a user would describe it.
struct Element {
    /// The title of the window that it is in; empty in a drop-down list, and over the game.
    std::string window;
    std::string name;
    /// What a control shows besides its name: its choice, number or text, or "on" and "off".
    std::string value;
    /// In pixels. Of `box`, only what lies inside `view` can be seen.
    display::ScreenRect box, view;
    bool is_control = false;
    bool enabled = true;
};

class Gui {
public:
    Gui();
    Gui(Gui&&) noexcept;
    ~Gui();

    /// The next frame acts on it.
    void offer(const platform::WindowEvent& event);

    /// Whether text is being typed.
    bool wants_keyboard() const;
    /// Whether a click would land on a window, or close a list.
    bool wants_pointer() const;
    void release_focus();

    /// Unless `keys_navigate`, the arrows, Enter and Space do not work the controls: they are the game's.
    display::OverlayFrame run_frame(Canvas canvas, Instant now, bool keys_navigate,
                                    const std::function<void()>& draw);

    /// Gives the window the cursor and the place for typing that the last frame asked for.
    void update_window(platform::Window& window) const;

    /// From now on each frame lists its elements, which is how tests find what to click.
    void start_listing();
    const std::vector<Element>& elements() const;

private:
    /// Makes it the toolkit's current one.
    struct Context& enter() const;

    std::unique_ptr<Context> context;
};

} // namespace frontend::gui
