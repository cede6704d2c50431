// The player as a Download Play guest: from picking an offer to booting the child.
#pragma once

#include <filesystem>
#include <optional>

#include "base/types.h"

namespace frontend {

struct App;
struct LibraryState;

/// The folder that a program from a room gets in place of the player's saves and card. Nothing for the
/// player's own programs.
std::optional<std::filesystem::path> strangers_user_dir(const App& app, const std::filesystem::path& program);

/// The games folder's own copy of a child.
std::optional<std::filesystem::path> local_copy_of(const LibraryState& library, u64 child);

/// `index` is the offer's place among those that the guest has heard. Nothing happens when there is no such
/// offer.
void join_download_play(App& app, size_t index);

void leave_download_play(App& app);

/// Once a frame while the player is in a room and no game runs. Boots the child when its host starts the
/// game.
void poll_download_play(App& app);

} // namespace frontend
