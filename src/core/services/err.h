// Where a title reports that it gives up, "err:f". The report is logged, and ends the title unless it is only
// for the log.
#pragma once

#include "core/ipc/ipc.h"

namespace core {

bool err_handle(System& system, CommandBuffer request, u32 header);

} // namespace core
