// Whoever saves and quits, or saves or loads a state, does not lose that save.
#pragma once

namespace frontend {

struct App;

/// Before the running title is stopped, or goes on from a saved state: without a sound or a picture it runs
/// on, as fast as it can, until it has finished the save that it has begun. That takes two seconds at most.
void finish_save(App& app);

/// Before its state is saved: likewise, but the player is in the middle of the game, so it ends after half a
/// second of play, finished or not. A title that stands still does not go on for it. False when the title has
/// ended by itself.
bool finish_short_save(App& app);

} // namespace frontend
