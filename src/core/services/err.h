// Where a title reports that it gives up, "err:f". The report is logged and kept; the title is not stopped.
#pragma once

#include "core/ipc/ipc.h"

namespace core {

bool err_handle(System& system, CommandBuffer request, u32 header);

} // namespace core
