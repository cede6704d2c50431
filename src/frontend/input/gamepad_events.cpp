#include "frontend/input/gamepad_events.h"

#include "base/log/log.h"
#include "frontend/app.h"
#include "frontend/apply_settings.h"
#include "frontend/input/controls.h"
#include "frontend/input/gui_events.h"
#include "frontend/input/keys.h"

namespace frontend {

namespace {

constexpr base::Log logger{"morvek::gamepad"};

/// Acts as the Escape key: closes what lies on top, or opens the menu over the game.
void press_escape(App& app) {
    for (const bool pressed : {true, false}) {
        const platform::KeyEvent event{.key = platform::Key::Escape, .pressed = pressed};
        offer_to_gui(app, event);
        on_key_event(app, event);
    }
}

/// What the console gets from this button while the sticks are as they are: a deflected left one lets go of
/// the directional pad.
core::PadInput press_of(platform::GamepadButton button, const Gamepads& gamepads) {
    const platform::GamepadState alone{platform::GamepadState::bit_of(button)};
    const core::PadInput press = map_gamepad_to_pad({&alone, 1}, gamepads.pad_bindings, {});
    return map_gamepad_to_pad(gamepads.connected(), gamepads.pad_bindings, press);
}

void on_button_pressed(App& app, platform::GamepadButton button) {
    note_presses(app.held.lasting_presses, {}, press_of(button, app.gamepads));
    if (const auto row = std::exchange(app.ui.binding_button, std::nullopt)) {
        if (*row < std::size(button_controls)) app.settings.pad.*button_controls[*row].pad = button;
        apply_settings(app);
    } else if (button == platform::GamepadButton::Mode && app.game) {
        press_escape(app);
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
