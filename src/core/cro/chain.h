// The two lists of loaded modules that the title can walk: those with auto link, and the others. The static
// module's "next" and "previous" words are their heads, and a list's first module has the last as previous.
#pragma once

#include "base/types.h"

namespace memory {
struct Memory;
}

namespace core {

void clear_chains(memory::Memory& memory, u32 static_module);
void chain_module(memory::Memory& memory, u32 static_module, u32 module, bool auto_link);
/// Does nothing for a module that is in no list.
void unchain_module(memory::Memory& memory, u32 static_module, u32 module);

} // namespace core
