// For whoever looks for a title's variables: with YRB_COOP_MEM_TRACE set, the words of guest memory that have
// changed are written to a file in the working directory, once in 60 frames.
#pragma once

#include <array>
#include <vector>

#include "base/types.h"

namespace memory {
struct Memory;
}

namespace frontend {

/// The two traced regions as they were at the last trace, even if another title ran then.
struct MemoryTrace {
    std::array<std::vector<u8>, 2> snapshots;
};

/// Call this after every emulated frame.
void trace_memory(MemoryTrace& trace, memory::Memory& memory, u64 frame_number);

} // namespace frontend
