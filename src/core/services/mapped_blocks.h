// Some services work in the title's view of a memory block of theirs, and must learn where the title maps it.
#pragma once

namespace core {

struct SharedMemory;
struct System;

/// The kernel calls it for every block that it has just mapped. A service knows its own by the name.
void announce_mapping(System& system, const SharedMemory& block);

} // namespace core
