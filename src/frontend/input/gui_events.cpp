#include "frontend/input/gui_events.h"

#include "frontend/app.h"
#include "frontend/attention.h"

namespace frontend {

namespace {

bool is_kept_back(const App& app, platform::KeyEvent event) {
    // A release that the menus missed would leave the key down for them.
    if (!event.pressed) return false;
    const KeyboardOwner owner = attention(app).keyboard;
    if (owner != KeyboardOwner::game) return owner == KeyboardOwner::binding;
    // Tab is fast-forward, also while a field is being typed into.
    return event.key == platform::Key::Tab || !gui_wants_key(app, event.key);
}

} // namespace

bool is_enter(platform::Key key) {
    return key == platform::Key::Enter || key == platform::Key::NumpadEnter;
}

void offer_to_gui(App& app, const platform::WindowEvent& event) {
    if (!app.window.gui) return;
    const auto* key = std::get_if<platform::KeyEvent>(&event);
    if (!key || !is_kept_back(app, *key))
        app.window.gui->offer(event);
    else if (is_enter(key->key))
        app.window.gui->miss_enter();
}

bool gui_wants_key(const App& app, platform::Key key) {
    if (!app.window.gui) return false;
    return app.window.gui->wants_keyboard() || (is_enter(key) && app.window.gui->wants_enter());
}

bool gui_wants_pointer(const App& app) {
    return app.window.gui && app.window.gui->wants_pointer();
}

void release_gui_focus(App& app) {
    if (app.window.gui) app.window.gui->release_focus();
}

} // namespace frontend
