// Keeps `App::library` in step with the games folder, without ever waiting for the disk.
#pragma once

namespace frontend {

struct App;
struct LibraryState;

/// Stops an earlier scan. Does nothing while no games folder is set.
void start_library_scan(App& app);

/// Once a frame.
void take_scan_result(App& app);

/// Looks anew for the games that should be recompiled again. An earlier check no longer counts.
void start_stale_check(App& app);
void take_stale_check_result(LibraryState& library);

} // namespace frontend
