// The parts of the title that are Thumb code.
#pragma once

#include "svc.h"

/// Gives the first reading of the clock that is not before `end`.
u64 thumb_wait_until(u64 end);

/// Mixes that many numbers. Nothing in the image points at the function that does it.
u32 hidden_checksum(u32 count);
