// What a relocation writes into a module. The ARM ELF standard defines it, so any linker would write the same
// words.
#pragma once

#include <optional>

#include "fs/cro_format.h"

namespace fs::cro {

/// The new word at `place`, which held `old_word`. It refers to `address`, which has bit 0 set for Thumb
/// code. Nothing if the address is out of reach, or the type unknown.
std::optional<u32> relocated_word(RelocationType type, u32 old_word, u32 address, u32 place);

} // namespace fs::cro
