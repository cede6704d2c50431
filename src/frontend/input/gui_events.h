// How the menus share keyboard and mouse with the game. Without a window they want nothing.
#pragma once

#include "platform/events.h"

namespace frontend {

struct App;

/// Called before anybody else hears of the event. Keys that are meant for the game or for a binding are kept
/// back.
void offer_to_gui(App& app, const platform::WindowEvent& event);

/// Whether the key is one that clicks a default button.
bool is_enter(platform::Key key);

/// Whether the menus want this key over a running game: for a field that is being typed into, or a message's
/// button.
bool gui_wants_key(const App& app, platform::Key key);
bool gui_wants_pointer(const App& app);

/// Ends the typing in a field, so that keys reach the game again.
void release_gui_focus(App& app);

} // namespace frontend
