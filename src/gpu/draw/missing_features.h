// Says once a title which of the console's drawing features it uses that are not there. The draw goes on
// without them.
#pragma once

#include "gpu/registers.h"

namespace gpu {

void warn_of_missing_features(const Registers&);

} // namespace gpu
