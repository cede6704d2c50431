// The host indexes a library's tables with numbers from the same tables, so it looks them over once first.
#pragma once

#include "recompiler/abi/library.h"

namespace contract {

/// Whether the tables keep the contract's promises: entries and pieces ascend, every index is in range and
/// nothing that the host needs is missing. It cannot tell where a pointer leads, nor what the code does.
bool tables_are_sound(const LoadedCode& code);

} // namespace contract
