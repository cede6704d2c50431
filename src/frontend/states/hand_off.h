// Moves whole states between the console and the hooks, which trade them with a peer. The frame driver calls
// both functions. They report to standard error, not to the log.
#pragma once

namespace frontend {

struct App;

/// Before a frame of a running title. At most one state is loaded, and raw parts go first.
void load_state_from_peer(App& app);

/// After an emulated frame, also one in which the title ended: the hooks' request is used up either way.
void capture_state_for_peer(App& app);

} // namespace frontend
