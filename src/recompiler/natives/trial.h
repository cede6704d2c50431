// Runs routines that look like the C library's divisions in the interpreter, on memory of its own.
#pragma once

#include "memory/memory.h"
#include "recompiler/natives/natives.h"

namespace recompiler {

class DivisionTrials {
public:
    explicit DivisionTrials(const GuestModule& executable);

    /// Whether, for thousands of operands, the code returns with the results, the caller's registers and the
    /// stack exactly as the host's division leaves them, and touches nothing else. Fills in the costs.
    bool measure(NativeMatch& candidate);

private:
    memory::Memory memory;
};

} // namespace recompiler
