// A run without window, sound, player or hooks, for tests and measurements: frames as fast as they come, then
// a report.
#pragma once

#include "base/result.h"
#include "frontend/app.h"

namespace frontend {

/// Starts what the command line names, runs it for `frames` or until it ends, and reports on standard output.
/// With YRB_COOP_SCREENSHOT set, the two screens are saved as "<value>_top.ppm" and "<value>_bottom.ppm".
base::Result<void> run_headless(App& app, u64 frames);

} // namespace frontend
