// The window's events in the toolkit's terms.
#pragma once

#include "platform/events.h"

namespace frontend::gui {

struct Context;

/// `context` must be the current one.
void queue_event(Context& context, const platform::WindowEvent& event);

} // namespace frontend::gui
