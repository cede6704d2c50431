// What the menus can ask for. They only list it; it is done after they are drawn, with all of `App` at hand.
#pragma once

#include <string>
#include <variant>

namespace frontend {

struct App;

namespace ui_command {

/// Closes the menu over the game.
struct Resume {};

/// Closes the title's software keyboard.
struct KeyboardAnswer {
    std::string text;
    size_t button = 0;
};

} // namespace ui_command

using UiCommand = std::variant<ui_command::Resume, ui_command::KeyboardAnswer>;

void run_ui_command(App& app, const UiCommand& command);

} // namespace frontend
