// The numbered slots in which the player keeps states of the running title, one file each below the data
// directory. Saving and loading hold the main thread, and tell the player how it went.
#pragma once

#include <chrono>
#include <filesystem>
#include <optional>

#include "base/types.h"

namespace frontend {

struct App;

/// The file that loading the slot reads. Nothing without a title or a data directory; saving and loading then
/// do nothing.
std::optional<std::filesystem::path> state_slot_path(const App& app, u8 slot);

/// The age of the selected slot's file, if there is one.
std::optional<std::chrono::seconds> state_slot_age(const App& app);

/// Saves into the selected slot, whose old state stays whole until the new one is on the disk. An old state
/// of another title with the same id is kept: the new one then gets a file beside it.
void save_state_slot(App& app);
void load_state_slot(App& app);

/// Loads the file that YRB_COOP_DEBUG_STATE names into the title that has just started, if there are both.
void load_debug_state(App& app);

} // namespace frontend
