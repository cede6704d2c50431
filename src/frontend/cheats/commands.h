// What the Cheats window can ask for. Each change is saved at once: a cheat's in the title's cheat file, an
// enhancement's in the settings. What goes wrong is told in the message window.
#pragma once

#include <string_view>

namespace frontend {

struct App;

void set_cheat_enabled(App& app, size_t index, bool enabled);

/// `codes` is what the player typed, a code to a line. The new cheat is off.
void add_cheat(App& app, std::string_view name, std::string_view codes);

/// Reads the title's cheat file again; the enhancements stay as they are.
void reload_cheats(App& app);

void open_cheats_folder(App& app);

} // namespace frontend
