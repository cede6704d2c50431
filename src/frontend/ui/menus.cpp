#include "frontend/ui/menus.h"

#include "frontend/ui/windows/windows.h"

namespace frontend {

namespace {

/// Settings are edited in place. They are applied and saved in the same frame.
void show_and_apply(UiFrame& frame, void (*show)(UiFrame&)) {
    const Settings before = frame.settings;
    show(frame);
    if (!same_settings(before, frame.settings)) frame.commands.push_back(ui_command::ApplySettings{});
}

} // namespace

void show_menus(UiFrame& frame) {
    UiState& ui = frame.ui;
    if (frame.running) {
        if (ui.menu_open) show_game_menu(frame);
        show_game_overlay(frame);
    } else {
        show_library(frame);
    }

    // This comes before what may lie over it: a window that closes still takes the keyboard for the rest of
    // the frame.
    if (frame.keyboard_request) show_keyboard(frame);
    if (ui.settings_open) show_and_apply(frame, show_settings);
    if (!ui.settings_open) ui.binding_key = ui.binding_button = std::nullopt;
    if (ui.game_settings_for) show_and_apply(frame, show_per_game_settings);
    if (ui.multiplayer_open) show_and_apply(frame, show_multiplayer);
    if (ui.cheats_open && frame.cheat_rows) show_cheats(frame);
    if (ui.recompile_prompt) show_recompile_prompt(frame);
    if (ui.shared_save_prompt) show_shared_save_prompt(frame);
    if (ui.message) show_message(frame);
    gui::dim_covered_windows();
    if (frame.running) show_chat(frame);
}

} // namespace frontend
