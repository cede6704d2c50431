// How cheats touch guest memory: as the processor would, but also where it may not write, never where nothing
// is mapped, and only when the bytes change.
#pragma once

#include "core/cheats/cheat.h"

namespace core {

/// What the writes of one frame's cheats have in common.
struct CheatContext {
    /// The running enhancement's; null while a plain cheat runs.
    SavedBytes* saved_bytes = nullptr;
    /// A write has changed the executable's code.
    bool code_written = false;
    /// Places in the list of loaded modules, in the order in which a write first changed each.
    std::vector<size_t> touched_modules;
};

/// `size` is 1, 2 or 4. Gives 0 unless all of it is mapped.
u32 cheat_read(System& system, u32 address, u32 size);

void cheat_write(System& system, CheatContext& context, u32 address, u32 size, u32 value);

} // namespace core
