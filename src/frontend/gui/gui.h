// The toolkit's side of the menus (Dear ImGui): it is given the window's events, runs one frame of widgets,
// and turns them into what a presenter paints. Main thread only.
//
//   theme.h    colours, type and spacing       text.h      paragraphs, labels, badges, help
//   layout.h   windows, rows, lists            controls.h  buttons, choices, sliders, fields
//   images.h   icons and pictures              toolbar.h   rows of buttons
//   corner.h   what floats over the game
//
// Widgets measure in points, and exist only inside `Gui::run_frame`.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "display/screen_types.h"
#include "frontend/gui/canvas.h"
#include "frontend/host_clock.h"
#include "platform/events.h"
#include "platform/window.h"

namespace frontend::gui {

class Gui {
public:
    Gui();
    Gui(Gui&&) noexcept;
    ~Gui();

    /// The next frame acts on the event.
    void offer(const platform::WindowEvent& event);

    /// Whether text is being typed.
    bool wants_keyboard() const;
    /// Whether Enter would click a button.
    bool wants_enter() const;
    /// Tells the menus of an Enter that was meant for somebody else. A message that has just come takes no
    /// keys until the user has stopped pressing any.
    void miss_enter();
    /// Whether a click would land on a window, or close a list.
    bool wants_pointer() const;
    void release_focus();

    /// Closes what lies on top: a list, else the first window that asks `closed_by_escape`. False when there
    /// is none.
    bool escape();

    /// Unless `keys_navigate`, the arrows, Enter and Space do not work the controls: they are the game's.
    display::OverlayFrame run_frame(Canvas canvas, Instant now, bool keys_navigate,
                                    const std::function<void()>& draw);

    /// Gives the window the cursor and the place for typing that the last frame asked for.
    void update_window(platform::Window& window) const;

    /// From now on each frame lists its elements, which is how tests find what to click.
    void start_listing();
    const std::vector<Element>& elements() const;

private:
    /// Makes the context the toolkit's current one.
    struct Context& enter() const;

    std::unique_ptr<Context> context;
};

} // namespace frontend::gui
