// What the computer has to give, for work that sizes itself by it.
#pragma once

#include <optional>

#include "base/types.h"

namespace base {

/// Bytes of physical memory that could be had now without swapping; nothing when the system does not say.
std::optional<u64> available_memory();

/// The cores that this process may run on; at least 1.
unsigned usable_cores();

} // namespace base
