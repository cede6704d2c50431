// What gamepads do to the front end itself, rather than to the console.
#pragma once

namespace frontend {

struct App;

/// Once a frame, before its input is read: logs who comes and goes, completes a binding capture, and lets the
/// Mode button open and close the menu.
void take_gamepad_events(App& app);

} // namespace frontend
