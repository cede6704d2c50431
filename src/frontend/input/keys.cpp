#include "frontend/input/keys.h"

#include "base/log/log.h"
#include "frontend/app.h"
#include "frontend/apply_settings.h"
#include "frontend/attention.h"
#include "frontend/chat/overlay.h"
#include "frontend/input/controls.h"
#include "frontend/input/gui_events.h"
#include "frontend/input/keyboard_pad.h"
#include "frontend/input/pointer.h"
#include "frontend/states/slots.h"
#include "frontend/window/size.h"

namespace frontend {

namespace {

using platform::Key;
using platform::KeyEvent;

constexpr base::Log logger{"morvek"};

constexpr Key chat_key = Key::F7, fast_forward_key = Key::Tab, blow_key = Key::KeyM;

constexpr std::pair<Key, void (AppHooks::*)()> hook_keys[] = {
    {Key::F2, &AppHooks::hotkey_f2},    {Key::F3, &AppHooks::hotkey_f3}, {Key::F4, &AppHooks::hotkey_f4},
    {Key::Space, &AppHooks::hotkey_f4}, {Key::F6, &AppHooks::hotkey_f6}, {Key::F12, &AppHooks::hotkey_f12},
};

/// Some hotkeys step aside when the player has bound them to a control.
bool is_free(const App& app, Key key) {
    return !key_is_bound(app.settings.keys, key);
}

// Each of the `taken_by` functions does its share of a press, and says whether that uses the press up.

bool taken_by_capture(App& app, Key key) {
    UiState& ui = app.ui;
    if (key == Key::Escape)
        return std::exchange(ui.binding_button, std::nullopt) || std::exchange(ui.binding_key, std::nullopt);

    const auto row = std::exchange(ui.binding_key, std::nullopt);
    if (!row) return false;
    if (*row < std::size(key_rows)) app.settings.keys.*key_rows[*row] = key;
    apply_settings(app);
    return true;
}

bool taken_by_chat(App& app, KeyEvent event) {
    bool& open = app.chat.chat_open;
    if (event.key == chat_key && !event.repeat && app.game && is_free(app, chat_key)) {
        toggle_chat(app.chat);
        if (open)
            take_input_away(app);
        else
            release_gui_focus(app);
        return true;
    }
    if (!open) return false;
    if (event.key == Key::Escape && !event.repeat) {
        open = false;
        release_gui_focus(app);
    }
    return true;
}

/// What lies on top closes first.
bool taken_by_menu(App& app, KeyEvent event) {
    if (event.key != Key::Escape) return false;
    if (!event.repeat && app.window.gui && app.window.gui->escape()) return true;
    if (!app.game) return false;
    if (!event.repeat) set_menu_open(app, !app.ui.menu_open);
    return true;
}

display::Layout layout_after(display::Layout layout) {
    switch (layout) {
    case display::Layout::stacked: return display::Layout::side_by_side;
    case display::Layout::side_by_side: return display::Layout::large_top;
    case display::Layout::large_top: return display::Layout::top_only;
    case display::Layout::top_only: return display::Layout::bottom_only;
    case display::Layout::bottom_only: break;
    }
    return display::Layout::stacked;
}

/// Ignores a key that is pressed again in the same frame: saving or loading a large state takes longer than
/// that.
void run_state_key(App& app, Key key, void (*save_or_load)(App&)) {
    if (std::exchange(app.held.state_key, key) != key) save_or_load(app);
}

void run_window_hotkey(App& app, Key key) {
    const display::Layout layout = app.effective_settings.layout;
    switch (key) {
    case fast_forward_key:
        if (is_free(app, key)) app.held.turbo_key = app.game.has_value();
        break;
    case Key::F1:
        app.pacing.paused = !app.pacing.paused;
        logger.info("{}", app.pacing.paused ? "paused" : "resumed");
        break;
    case Key::F5: run_state_key(app, key, save_state_slot); break;
    case Key::F8: run_state_key(app, key, load_state_slot); break;
    case Key::F9: switch_layout_hotkey(app, layout_after(layout)); break;
    case Key::F10:
        if (layout == display::Layout::top_only) switch_layout_hotkey(app, display::Layout::bottom_only);
        if (layout == display::Layout::bottom_only) switch_layout_hotkey(app, display::Layout::top_only);
        break;
    case Key::F11: toggle_fullscreen(app); break;
    default: break;
    }
}

void run_game_hotkey(App& app, Key key) {
    if (key == blow_key) microphone_blow(app.held, true);
    for (const auto& [hotkey, hook] : hook_keys)
        if (hotkey == key) (*app.hooks.*hook)();
}

void on_press(App& app, KeyEvent event) {
    if (taken_by_capture(app, event.key) || taken_by_chat(app, event) || taken_by_menu(app, event)) return;
    if (!event.repeat) run_window_hotkey(app, event.key);
    const bool for_game = attention(app).keyboard == KeyboardOwner::game && !gui_wants_key(app, event.key);
    if (!event.repeat)
        app.held.menu_enter = !for_game && is_enter(event.key) ? std::optional(event.key) : std::nullopt;
    if (!for_game || app.held.menu_enter == event.key) return;
    if (!event.repeat && is_free(app, event.key)) run_game_hotkey(app, event.key);

    const core::PadInput before = player_input(app);
    map_key_to_pad(app.held.keyboard_pad, event.key, true);
    note_presses(app.held.lasting_presses, before, player_input(app));
}

void on_release(App& app, Key key) {
    if (!app.chat.chat_open && is_free(app, key)) {
        if (key == fast_forward_key) app.held.turbo_key = false;
        if (key == blow_key) microphone_blow(app.held, false);
    }
    map_key_to_pad(app.held.keyboard_pad, key, false);
}

} // namespace

void on_key_event(App& app, KeyEvent event) {
    if (event.pressed)
        on_press(app, event);
    else
        on_release(app, event.key);
}

} // namespace frontend
