#include "frontend/app.h"

namespace frontend {

App::App(CommandLine command_line, Settings loaded_settings, HostClock host_clock)
    : args(std::move(command_line)), clock(std::move(host_clock)), settings(std::move(loaded_settings)),
      effective_settings(settings) {
    window.active_scale = scale_in_force(args, settings);
    window.active_top_shape = settings.top_shape;
    window.active_orientation = settings.orientation;
    window.active_layout = settings.layout;
    pacing.frame_clock = pacing.next_present_at = pacing.shown_since = clock.now();
    held.keyboard_pad.key_bindings = settings.keys;
    gamepads.pad_bindings = settings.pad;
}

} // namespace frontend
