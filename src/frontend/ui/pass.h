// One picture for the window: the menus, what they ask for, and the screens under them.
#pragma once

#include "base/result.h"
#include "display/screen_types.h"
#include "frontend/host_clock.h"

namespace frontend {

struct App;
struct WindowState;

/// Says whether it had anything to draw; without a window, always. A window that lost its surface gets a new
/// one. If its GPU is lost, it gets a new device, and the title goes on in software. Where Vulkan shows
/// nothing any more, OpenGL does.
bool ui_pass(App& app);

/// The console's screens, or the hooks' pictures, which are only lent; no pixels while no game runs.
display::ScreenImages screens_to_present(App& app);

/// Whether there have been many failures and nothing else for two seconds. The first is a line in the log.
bool fails_for_good(WindowState& window, const base::Result<void, display::PresentError>& result,
                    Instant now);

} // namespace frontend
