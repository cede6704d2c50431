// What a relocation writes into a module, as the ARM ELF standard has it: linkers of the same object write
// the same words.
#pragma once

#include <optional>

#include "fs/cro_format.h"

namespace fs::cro {

/// The word for `place`, made of what was there. `address` is what it names, with bit 0 set for Thumb code.
/// Nothing for what does not reach it, and for other types.
std::optional<u32> relocated_word(RelocationType type, u32 old_word, u32 address, u32 place);

} // namespace fs::cro
