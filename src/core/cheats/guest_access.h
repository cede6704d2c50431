// How cheats touch guest memory: as the processor would, but also where it may not write, never where nothing
// is mapped, and only when the bytes change.
#pragma once

#include "core/cheats/cheat.h"

namespace core {

/// What the writes of one frame's cheats have in common.
struct CheatContext {
    /// The bytes that the running enhancement has changed; null while a plain cheat runs.
    SavedBytes* saved_bytes = nullptr;
    /// What each changed byte of code was before the frame's cheats. A later write may have put it back.
    std::map<u32, u8> code_before;
};

/// Whether the address lies in the executable's code.
bool is_executable_code(const System& system, u32 address);

/// `size` is 1, 2 or 4. Gives 0 unless all of it is mapped.
u32 cheat_read(System& system, u32 address, u32 size);

void cheat_write(System& system, CheatContext& context, u32 address, u32 size, u32 value);

} // namespace core
