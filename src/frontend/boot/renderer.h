// Gives a console that has just booted its hardware renderer, if the settings ask for one. Where that fails
// the console draws in software, and the log says why.
#pragma once

#include "core/boot_config.h"
#include "frontend/app.h"

namespace frontend {

/// Also gives it the texture pack and the frame interpolation that the settings ask for. `config` is what the
/// console was booted with. False if the computer has a GPU that should draw the 3D but can't.
bool start_renderer(const App& app, core::System& system, const core::BootConfig& config);

/// Does the same for the test pattern, but keeps no pipelines for the next start.
void start_test_pattern_renderer(const App& app, core::System& system, const core::BootConfig& config);

} // namespace frontend
