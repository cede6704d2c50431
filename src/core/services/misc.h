// The handler for every name that has none of its own: the few answers about network, power and accounts
// without which titles do not go on.
#pragma once

#include "core/services/ipc.h"

bool misc_handle(System& system, CommandBuffer request, u32 header);
