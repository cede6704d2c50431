// Picks the recompiled code for a title that boots. Whatever is refused is a warning in the log, and the
// title is interpreted.
#pragma once

namespace fs {
struct Ncch;
}

namespace core {

struct System;

/// The code that is linked into the program, else the library named on the command line, else the title's
/// installed one. The title's code must be in memory.
void choose_recompiled_code(System& system, const fs::Ncch& game, bool changed_by_mod);

} // namespace core
