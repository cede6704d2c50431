// Puts a title into `App` and takes it out again. All of it runs on the main thread and blocks it while it
// works.
#pragma once

#include "base/result.h"
#include "frontend/app.h"

namespace frontend {

/// Drops the running title and boots the image with its own settings, its update, add-on content and mods.
/// After a failure no title runs and the general settings are in force; the caller shows the error.
/// The path is a copy because a reset passes that of the title which is dropped.
base::Result<void> start_game(App& app, std::filesystem::path path);

/// Starts the title, unless another program plays on its save. Then the user is asked first, and no title
/// runs yet. Without a window it starts all the same, and the log tells of it.
base::Result<void> start_or_ask(App& app, const std::filesystem::path& path);

/// Boots the running title again.
base::Result<void> reset_game(App& app);

/// Starts what the command line asks for: the test pattern, a game, or nothing.
base::Result<void> start_initial_game(App& app);

/// Back to the library. The pause and the message stay as they are.
void stop_game(App& app);

} // namespace frontend
