// Where a title reports that it gives up, "err:f". The report is logged and kept; the title is not stopped.
#pragma once

#include "core/services/ipc.h"

bool err_handle(System& system, CommandBuffer request, u32 header);
