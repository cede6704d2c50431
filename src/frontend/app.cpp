/*
 * Gives the window, pacing and input their first values from the settings and the clock, once
 * those members exist.
 */
#include "frontend/app.h"

#include "frontend/window/size.h"

namespace frontend {

// `effective_settings` copies the member, as the parameter is already moved from; `settings` must
// stay declared before it.
App::App(CommandLine command_line, Settings loaded_settings, HostClock host_clock)
    : args(std::move(command_line)), clock(std::move(host_clock)), settings(std::move(loaded_settings)),
      effective_settings(settings) {
    window.sized_for = size_in_force(*this);
    pacing.frame_clock = pacing.next_present_at = pacing.shown_since = clock.now();
    held.keyboard_pad.key_bindings = settings.keys;
    gamepads.pad_bindings = settings.pad;
}

} // namespace frontend
