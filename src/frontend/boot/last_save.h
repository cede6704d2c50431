// Players who save in the game and then quit at once, or save or load a state, do not lose that save.
#pragma once

namespace frontend {

struct App;

/// Called before the running title is stopped, or a state is loaded. The title runs on, without sound or
/// picture and as fast as it can, until it has finished the save that it has begun, but for two seconds at
/// most.
void finish_save(App& app);

/// Called before a state is saved. Does the same, but for half a second of play at most, since the player is
/// in the middle of the game. A paused title does not run on. False when the title has ended by itself.
bool finish_short_save(App& app);

} // namespace frontend
