// The application manager as a title sees it, "am:app": which add-on content and which update it has.
#pragma once

#include "core/ipc/ipc.h"

namespace core {

bool am_handle(System& system, CommandBuffer request, u32 header);

} // namespace core
