/*
 * Saves the user's settings, lays the running title's own over them, and hands the outcome to each
 * part that keeps a copy. The game gets the effective settings, while bindings and volume come
 * from the user's own.
 */
#include "frontend/apply_settings.h"

#include "base/log/log.h"
#include "core/hardware_renderer.h"
#include "frontend/app.h"
#include "frontend/devices/install.h"
#include "frontend/settings/store.h"
#include "frontend/window/size.h"

namespace frontend {

namespace {

constexpr base::Log logger{"morvek"};

void apply_frame_interpolation(core::System& system, bool wanted) {
    // Without a change nothing is set or logged. The log tells what the call answered, not what
    // was wanted.
    if (interpolates_frames(system) == wanted) return;
    logger.info("frame interpolation {}", set_frame_interpolation(system, wanted) ? "on" : "off");
}

} // namespace

void apply_settings(App& app) {
    save_settings(app.settings);
    // Worked out before the game's part below, which reads it.
    app.effective_settings = effective_game_settings(app.settings, running_program_id(app.game));
    if (app.game) {
        apply_frame_interpolation(*app.game->system, app.effective_settings.frame_interpolation);
        set_3d_slider(*app.game->system, slider_in_force(app.effective_settings));
    }
    install_camera_source(app);
    set_microphone_source(app);
    app.held.keyboard_pad.key_bindings = app.settings.keys;
    release_console_input(app.held.keyboard_pad);
    app.gamepads.pad_bindings = app.settings.pad;
    // There is no output to tell when no sound is wanted.
    if (app.audio) app.audio->volume = volume_in_force(app.settings);
    resize_window_for_layout(app);
}

} // namespace frontend
