// The commands of "nwm::UDS" that look for networks and move data. Their table is in uds.cpp.
#pragma once

#include "core/ipc/ipc.h"

namespace core {

/// Hands over the beacons heard since the last scan, and takes as long as a radio would.
void uds_scan(System& system, CommandBuffer request);
void uds_node_list(System& system, CommandBuffer request);

void uds_bind(System& system, CommandBuffer request);
void uds_unbind(System& system, CommandBuffer request);
void uds_pull(System& system, CommandBuffer request);
void uds_send_data(System& system, CommandBuffer request);

/// Also drops their packets, and their references to events.
void drop_all_bindings(System& system);

} // namespace core
