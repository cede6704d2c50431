// Who gets a key: a binding capture, the chat, a hotkey of the front end's or the hooks', or the console.
#pragma once

#include "platform/events.h"

namespace frontend {

struct App;

/// A release always reaches the console, so that no button stays down; a repeat is never a hotkey.
void on_key_event(App& app, platform::KeyEvent event);

} // namespace frontend
