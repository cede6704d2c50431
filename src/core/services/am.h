// The application manager as a title sees it, "am:app": which add-on content and which update it has.
#pragma once

#include "core/services/ipc.h"

bool am_handle(System& system, CommandBuffer request, u32 header);
