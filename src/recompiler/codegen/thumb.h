// Translates one Thumb instruction into C statements: the 16-bit set and the BL and BLX pairs.
// Translation cannot fail: a halfword without a translation is left to the host's interpreter.
#pragma once

#include "recompiler/codegen/emit.h"

namespace recompiler {

/// `second` is the halfword that follows; only a BL or BLX pair looks at it.
Flow emit_thumb(const Instruction& in, u16 second);

} // namespace recompiler
