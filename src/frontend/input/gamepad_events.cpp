#include "frontend/input/gamepad_events.h"

#include "base/log/log.h"
#include "frontend/app.h"
#include "frontend/apply_settings.h"
#include "frontend/attention.h"
#include "frontend/input/controls.h"

namespace frontend {

namespace {

constexpr base::Log logger{"morvek::gamepad"};

void on_button_pressed(App& app, platform::GamepadButton button) {
    if (const auto row = std::exchange(app.ui.binding_button, std::nullopt)) {
        if (*row < std::size(button_controls)) app.settings.pad.*button_controls[*row].pad = button;
        apply_settings(app);
    } else if (button == platform::GamepadButton::Mode && app.game) {
        set_menu_open(app, !app.ui.menu_open);
    }
}

} // namespace

void take_gamepad_events(App& app) {
    if (!app.gamepads.hub) return;
    const overloaded handle{
        [](const platform::GamepadConnected& gamepad) {
            logger.info("controller connected, {}", gamepad.name);
        },
        [](platform::GamepadDisconnected) { logger.info("controller disconnected"); },
        [&](platform::GamepadButtonPressed press) { on_button_pressed(app, press.button); },
    };
    for (const platform::GamepadEvent& event : app.gamepads.hub->poll()) std::visit(handle, event);
}

} // namespace frontend
