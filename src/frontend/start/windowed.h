// The front end with a window: opens the devices and the window, starts the first title, then takes turns
// between the window's events and one frame.
#pragma once

#include "base/result.h"
#include "platform/events.h"

namespace frontend {

struct App;

/// Runs until the user closes the window. Fails when there can be no window, when the title on the command
/// line does not start, and when nothing can be presented any more.
base::Result<void> run_in_window(App& app);

void on_window_event(App& app, const platform::WindowEvent& event);

} // namespace frontend
