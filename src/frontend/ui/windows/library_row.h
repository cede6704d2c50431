// One file of the library: its icon, what is known of it, and what can be done with it.
#pragma once

#include "frontend/ui/frame.h"

namespace frontend {

void library_row(UiFrame& frame, const LibraryEntry& entry);

} // namespace frontend
