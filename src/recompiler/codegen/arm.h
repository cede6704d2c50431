// Translates one ARM instruction into C statements, with nothing optimised across instructions.
// Translation cannot fail: a word without a translation is left to the host's interpreter.
#pragma once

#include "recompiler/codegen/emit.h"

namespace recompiler {

/// The decoder. It ignores the condition field: the caller puts the text inside a test of the condition.
Flow emit_arm(const Instruction& in);

/// A word whose condition field is 15.
Flow emit_arm_unconditional(const Instruction& in);

// The families that the decoder hands words to.

// arm_data.cpp
Flow emit_data_processing(const Instruction& in);
Flow emit_msr(const Instruction& in); // and MRS

// arm_memory.cpp
Flow emit_word_transfer(const Instruction& in);     // and unsigned bytes
Flow emit_halfword_transfer(const Instruction& in); // and signed bytes, and doublewords
Flow emit_swap(const Instruction& in);
Flow emit_exclusive(const Instruction& in);
Flow emit_block_transfer(const Instruction& in);

// arm_multiply.cpp
Flow emit_multiply(const Instruction& in);
Flow emit_halfword_multiply(const Instruction& in);
Flow emit_signed_multiply(const Instruction& in); // the dual and most-significant-word forms

// arm_media.cpp
Flow emit_saturating_arithmetic(const Instruction& in);
Flow emit_count_leading_zeros(const Instruction& in);
Flow emit_media(const Instruction& in);

// vfp.cpp
Flow emit_vfp_data_processing(const Instruction& in);
Flow emit_vfp_system(const Instruction& in);   // one register to or from the unit
Flow emit_vfp_transfer(const Instruction& in); // loads, stores, and two registers at once

} // namespace recompiler
