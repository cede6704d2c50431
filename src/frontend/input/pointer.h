// The mouse as the stylus (left button) and as the hands that tilt the console (right button).
#pragma once

#include "display/screen_layout.h"
#include "frontend/hooks.h"
#include "frontend/input/held.h"
#include "platform/events.h"

namespace frontend {

struct App;

/// Which of the bottom screen's pixels is under the cursor, when the screen is drawn at `placed`.
TouchPoint touch_point_at(CursorPoint cursor, display::ScreenRect placed, display::Orientation orientation);

/// Tilts by how far the cursor has been dragged, up to a quarter turn; not at all without a drag.
void update_tilt(HeldInput& held, f32 scale_factor);

/// Brings the touch up to date with the cursor and the left button, and tells the hooks.
void touch_from_mouse(App& app);

void on_cursor_moved(App& app, platform::CursorMoved position);
void on_mouse_button(App& app, platform::MouseButtonEvent event);

/// Keyboard and mouse have gone to someone else: lets go of all that they held.
void take_input_away(App& app);

} // namespace frontend
