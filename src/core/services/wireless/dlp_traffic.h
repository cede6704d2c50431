// The Download Play host's traffic with its guests: their messages, the offer, and the child's pieces.
#pragma once

#include "base/log/log.h"
#include "core/room/client.h"
#include "core/services/wireless/dlp.h"
#include "core/services/wireless/messages.h"

namespace core {

inline constexpr base::Log dlp_logger{"morvek_core::services::dlp"};

/// Does nothing outside a room.
void dlp_send(System& system, const MacAddress& to, const WirelessMessage& message);

/// Anything but a guest's message is ignored, and so is everything before the server is set up.
void dlp_on_message(System& system, const MacAddress& sender, const WirelessMessage& message);

/// The console is about to leave its room, and its guests.
void dlp_link_lost(System& system);

/// While the child is being distributed, the server's state follows that of its slowest guest.
void settle_state(DlpServer& server);

/// The guest is not told.
void remove_guest(DlpServer& server, MacAddress mac);

} // namespace core
