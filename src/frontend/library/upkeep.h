// Keeps `App::library` in step with the games folder, without ever waiting for the disk.
#pragma once

namespace frontend {

struct App;
struct LibraryState;

/// Stops the scan before it. Does nothing while no games folder is set.
void start_library_scan(App& app);

/// Once a frame.
void take_scan_result(App& app);

/// Marks the titles whose library an older recompiler made, once that is known after a scan.
void take_stale_check_result(LibraryState& library);

} // namespace frontend
