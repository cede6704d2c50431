#include "frontend/apply_settings.h"

#include "frontend/app.h"
#include "frontend/devices/install.h"
#include "frontend/settings/store.h"
#include "frontend/window/size.h"

namespace frontend {

void apply_settings(App& app) {
    save_settings(app.settings);
    app.effective_settings = effective_game_settings(app.settings, running_program_id(app.game));
    if (app.game) set_3d_slider(*app.game->system, slider_in_force(app.effective_settings));
    install_camera_source(app);
    set_microphone_source(app);
    app.held.keyboard_pad.key_bindings = app.settings.keys;
    release_console_input(app.held.keyboard_pad);
    app.gamepads.pad_bindings = app.settings.pad;
    if (app.audio) app.audio->volume = volume_in_force(app.settings);
    resize_window_for_layout(app);
}

} // namespace frontend
