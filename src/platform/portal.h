// The service that shows the dialogs of all programs on most Linux desktops.
#pragma once

#include <stop_token>

namespace platform {

/// Waits until the portal ends, which SDL never hears of. False when asked to stop, or without a desktop's
/// bus.
bool wait_for_end_of_portal(const std::stop_token& stop);

} // namespace platform
