// The friend service, "frd:u" and "frd:a": a profile that is offline and has no friends.
#pragma once

#include "core/ipc/ipc.h"

namespace core {

bool frd_handle(System& system, CommandBuffer request, u32 header);

} // namespace core
