// What the menus are painted on, and what stands there.
#pragma once

#include <string>

#include "display/screen_layout.h"
#include "platform/window.h"

namespace frontend::gui {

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

} // namespace frontend::gui
