// Some services write into a memory block of theirs where the title has mapped it, and must learn where that
// is.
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
