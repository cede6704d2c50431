// Who has the player's attention. Menus, chat, the title's keyboard and the pause each know only of
// themselves; here they are weighed against each other, once for everybody.
#pragma once

#include "base/types.h"

namespace frontend {

struct App;

/// Who a key that is pressed now is meant for.
enum class KeyboardOwner : u8 {
    /// A row of the bindings takes whatever comes.
    binding,
    chat,
    menus,
    /// A field may still be typed into, over the running title.
    game,
};

struct Attention {
    KeyboardOwner keyboard = KeyboardOwner::menus;
    /// A title runs, nothing covers it and it does not wait for text. It may be paused all the same.
    bool on_game = false;
    bool title_runs = false;
};

Attention attention(const App& app);

/// The menu over a game. Opening and closing it both let go of the console's controls.
void set_menu_open(App& app, bool open);

/// For when a title leaves the screen, or could not be started: nothing stays that was about the one before
/// it.
void clear_attention(App& app);

} // namespace frontend
