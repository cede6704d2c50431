// The cheats' part in the life of a console: they are loaded at boot and run at the start of each frame.
#pragma once

namespace core {

struct System;

/// The player's file, then the enhancements for this build. The title must be in place.
void load_title_cheats(System& system);

/// Runs those that are on, undoes the enhancements that were switched off, and leaves the functions whose
/// code they changed to the interpreter.
void apply_cheats(System& system);

} // namespace core
