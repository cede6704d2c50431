/*
 * Weighs menus, chat, bindings and the title's text request into one answer, computed afresh from
 * `App` at each call. The two setters change the flags that it reads and let go of held controls.
 */
#include "frontend/attention.h"

#include "frontend/app.h"
#include "frontend/input/gui_events.h"

namespace frontend {

Attention attention(const App& app) {
    const bool on_game = app.game && !app.ui.covers_game() && !keyboard_request(*app.game->system);
    // The first match wins: an open chat gets the keys even under a menu, but only while a game
    // exists.
    const auto keyboard = app.ui.binding_key               ? KeyboardOwner::binding
                          : app.game && app.chat.chat_open ? KeyboardOwner::chat
                          : on_game                        ? KeyboardOwner::game
                                                           : KeyboardOwner::menus;
    // A paused title is still `on_game`, but `title_runs` is false.
    return {keyboard, on_game, on_game && !app.pacing.paused && !app.multiplayer.holds_title};
}

void set_menu_open(App& app, bool open) {
    app.ui.menu_open = open;
    release_console_input(app.held.keyboard_pad);
}

void clear_attention(App& app) {
    app.ui.menu_open = app.ui.cheats_open = false;
    app.ui.cheat_name.clear();
    app.ui.cheat_code.clear();
    app.ui.keyboard.reset();
    app.chat.chat_open = false;
    release_gui_focus(app);
    release_all_input(app.held);
}

} // namespace frontend
