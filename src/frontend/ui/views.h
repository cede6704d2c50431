// Gathers what the windows see of `App`. Only what an open window needs is copied.
#pragma once

#include <chrono>

#include "frontend/ui/frame.h"
#include "platform/window.h"

namespace frontend {

/// For a window of that size, with `scale` pixels to a point.
UiFrame gather_frame(App& app, platform::PixelSize size, f32 scale);

/// How old a saved state is, such as "saved an hour ago".
std::string state_age_text(std::chrono::seconds age);

} // namespace frontend
