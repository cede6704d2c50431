// Runs a routine that looks like one of the C library's divisions in the interpreter, on memory of its own.
#pragma once

#include "recompiler/natives/natives.h"

namespace recompiler {

/// For `idivmod` and `uldivmod`: whether, for thousands of operands, the code returns with the results, the
/// caller's registers and the stack exactly as the host's division leaves them, and touches nothing else.
bool divides_like_native(const GuestModule& executable, NativeMatch candidate);

} // namespace recompiler
