// The computer's wall clock.
#pragma once

#include "base/types.h"

namespace base {

/// Milliseconds since 1970 as a clock in the user's time zone counts them; never negative.
u64 local_time_ms();

} // namespace base
