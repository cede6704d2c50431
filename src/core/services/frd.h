// The friend service, "frd:u" and "frd:a": a fixed profile that is offline and has no friends.
#pragma once

#include "core/services/ipc.h"

bool frd_handle(System& system, CommandBuffer request, u32 header);
