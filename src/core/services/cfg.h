// The console's settings, "cfg:u", "cfg:s" and "cfg:i". Every answer comes from the boot configuration.
#pragma once

#include "core/ipc/ipc.h"

namespace core {

bool cfg_handle(System& system, CommandBuffer request, u32 header);

} // namespace core
