// Some services write into their own shared memory at the address where the title has mapped it. They learn
// of that address here.
#pragma once

#include "base/types.h"

namespace core {

struct SharedMemory;
struct System;

/// The kernel calls it for every block that it has just mapped. A service knows its own by the name.
void announce_mapping(System& system, const SharedMemory& block);

/// The kernel calls it for every range that it has just unmapped.
void announce_unmapping(System& system, u32 address, u32 size);

} // namespace core
