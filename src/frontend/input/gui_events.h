// How the menus share keyboard and mouse with the game. Without a window they want nothing.
#pragma once

#include "platform/events.h"

namespace frontend {

struct App;

/// Before anybody else hears of the event. Keys that are meant for the game or for a binding are kept back.
void offer_to_gui(App& app, const platform::WindowEvent& event);

bool gui_wants_keyboard(const App& app);
bool gui_wants_pointer(const App& app);

/// Ends the typing in a field, so that keys reach the game again.
void release_gui_focus(App& app);

} // namespace frontend
