// The front end's heartbeat. It keeps nothing between calls, and keeps its rhythm whether a title runs or
// not.
#pragma once

namespace frontend {

struct App;

/// One frame: the housekeeping; a frame of the console, or of the hooks, or none; the presentation; and a
/// sleep until the next frame is due.
void frame_driver(App& app);

} // namespace frontend
