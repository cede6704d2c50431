// Logs a warning for each drawing feature that the title uses and that is not implemented, once per title.
// The draw goes on without it.
#pragma once

#include "gpu/registers.h"

namespace gpu {

void warn_of_missing_features(const Registers&);

} // namespace gpu
