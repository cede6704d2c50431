// Makes changed settings count in the running program.
#pragma once

namespace frontend {

struct App;

/// Also saves the settings. Keys that are held are let go, since their bindings may have changed.
void apply_settings(App& app);

} // namespace frontend
