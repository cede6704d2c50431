// Some services work in the title's view of a memory block of theirs, and must learn where the title maps it.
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
