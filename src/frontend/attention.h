// Who has the player's attention. Menus, chat, the title's keyboard and the pause each know only of
// themselves; here they are weighed against each other, once for everybody.
#pragma once

#include "base/types.h"

namespace frontend {

struct App;

/// Who a key that is pressed now is meant for.
enum class KeyboardOwner : u8 {
    /// A row of the bindings waits for a key, and takes any.
    binding,
    chat,
    menus,
    /// A field or a button over the running game may still want the key: `gui_wants_key` tells.
    game,
};

struct Attention {
    KeyboardOwner keyboard = KeyboardOwner::menus;
    /// Whether a title runs, nothing covers it and it does not wait for text. It may still be paused.
    bool on_game = false;
    bool title_runs = false;
};

Attention attention(const App& app);

/// The menu over a game. Opening and closing it both let go of the console's controls.
void set_menu_open(App& app, bool open);

/// Called when a title leaves the screen or could not be started. Closes whatever was about that title, and
/// lets go of all controls.
void clear_attention(App& app);

} // namespace frontend
