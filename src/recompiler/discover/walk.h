// Follows the control flow from one start. Private to discovery.
#pragma once

#include <vector>

#include "recompiler/discover/classify.h"
#include "recompiler/discover/state.h"

namespace recompiler::discovery {

/// Both ascending; every block start is an instruction.
struct TraceResult {
    std::vector<u32> instructions;
    std::vector<u32> block_starts;
};

/// What a firm walk does with code that another function holds already.
enum class KnownCode : u8 {
    copy,  // faster to run
    enter, // the other function gets an entry there, and the walk ends
};

/// Claims the bytes it reaches and queues the starts it finds.
TraceResult trace_function(State& state, Start start, KnownCode known_code);

/// `Undefined` when the code ends inside the instruction.
ControlClass classify_at(const GuestModule& module, Start at);

} // namespace recompiler::discovery
