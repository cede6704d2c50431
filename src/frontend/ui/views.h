// Gathers what the windows see of `App`. Only what an open window needs is copied.
#pragma once

#include <chrono>

#include "frontend/gui/gui.h"
#include "frontend/ui/frame.h"

namespace frontend {

UiFrame gather_frame(App& app, gui::Canvas canvas);

/// How old a saved state is, such as "saved an hour ago".
std::string state_age_text(std::chrono::seconds age);

} // namespace frontend
