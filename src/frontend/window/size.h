// Keeps the window's size in step with the scale and the screens' layout that are in force.
#pragma once

#include "frontend/window/state.h"

namespace frontend {

struct App;

/// How the screens are shown now.
display::ScreenView screen_view(const App& app);

SizedFor size_in_force(const App& app);

/// The size for the layout and scale in force. Unless the scale is from the command line, the window is made
/// to fit `monitor`, whose scale factor also enlarges it.
platform::PixelSize window_size_for_layout(const App& app, std::optional<platform::Monitor> monitor);

/// Called after the effective settings have changed. A size that the user has dragged stays unless the layout
/// or scale has changed. A maximised window keeps its size, and a fullscreen one is resized when it is a
/// window again.
void resize_window_for_layout(App& app);

/// Makes a new window fit the monitor that it turns out to be on. One that is dragged to another monitor
/// keeps its size.
void on_monitor_entered(App& app, const platform::Monitor& monitor);

void toggle_fullscreen(App& app);

/// Changes the running title's own layout if it has one, else the general one, and saves it.
void switch_layout_hotkey(App& app, display::Layout layout);

} // namespace frontend
