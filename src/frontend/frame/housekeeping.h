// Collects what has happened outside the console since the last frame. Everything is polled, nothing waited
// for.
#pragma once

namespace frontend {

struct App;

void do_housekeeping(App& app);

} // namespace frontend
