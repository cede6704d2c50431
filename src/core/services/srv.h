// The service manager, the first service that a title talks to: it turns a service's name into a session.
// Any name gets one; who answers on it is decided for each request (routes.h).
#pragma once

#include <optional>
#include <vector>

#include "core/ipc/ipc.h"

namespace core {

struct SrvState {
    std::optional<ObjectId> notification_semaphore;
    /// The last one is received first. Only a saved state can hold any.
    std::vector<u32> pending_notifications;
};

bool srv_handle(System& system, CommandBuffer request, u32 header);

} // namespace core
