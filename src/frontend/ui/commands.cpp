#include "frontend/ui/commands.h"

#include "core/services/apt/keyboard.h"
#include "frontend/app.h"

namespace frontend {

void run_ui_command(App& app, const UiCommand& command) {
    std::visit(overloaded{
                   [&](ui_command::Resume) { set_menu_open(app, false); },
                   [&](const ui_command::KeyboardAnswer& answer) {
                       if (app.game) keyboard_applet_answer(*app.game->system, answer.text, answer.button);
                   },
               },
               command);
}

} // namespace frontend
