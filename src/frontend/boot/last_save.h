// Whoever saves and quits, or loads a state, does not lose that save.
#pragma once

namespace frontend {

struct App;

/// Before the running title is stopped, or goes on from a saved state: without a sound or a picture it runs
/// on, as fast as it can, until it has finished the save that it has begun. That takes a second at most.
void finish_save(App& app);

} // namespace frontend
