// A function for each window, which draws it once. `show_menus` calls it only while what it shows is there.
#pragma once

#include "frontend/gui/controls.h"
#include "frontend/gui/layout.h"
#include "frontend/gui/text.h"
#include "frontend/gui/toolbar.h"
#include "frontend/ui/frame.h"

namespace frontend {

/// Makes the function for a button that asks for the command.
inline std::function<void()> queuing(UiFrame& frame, UiCommand command) {
    return [&frame, command = std::move(command)] { frame.commands.push_back(command); };
}

/// The whole screen, while no game runs.
void show_library(UiFrame& frame);

/// "Paused".
void show_game_menu(UiFrame& frame);

/// What stands over a game and takes no input: the notice, the frame rate, and the hooks' marks and texts.
void show_game_overlay(UiFrame& frame);

/// Over a game: the pill and the newest messages, or the open panel.
void show_chat(UiFrame& frame);

void show_settings(UiFrame& frame);
void show_per_game_settings(UiFrame& frame);
void show_multiplayer(UiFrame& frame);
void show_cheats(UiFrame& frame);

// What the buttons for those four do. A window that is open already comes to the front.
void open_settings(UiState& ui);
void open_per_game_settings(UiState& ui, GameSettingsTarget target);
void open_multiplayer(UiState& ui);
void open_cheats(UiState& ui);

/// The title's software keyboard.
void show_keyboard(UiFrame& frame);

/// Asks whether a compiler may be downloaded.
void show_recompile_prompt(UiFrame& frame);

/// Asks whether a game may start although another program plays on its save.
void show_shared_save_prompt(UiFrame& frame);

void show_message(UiFrame& frame);

} // namespace frontend
