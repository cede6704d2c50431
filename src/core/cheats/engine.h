// The cheats' part in the life of a console: they are loaded at boot and run at the start of each frame.
#pragma once

namespace core {

struct System;

/// Loads the player's file, then the enhancements for this build. `System::title` must be set.
void load_title_cheats(System& system);

/// Runs the cheats that are on, undoes the enhancements that were switched off, and leaves the functions
/// whose code they changed to the interpreter.
void apply_cheats(System& system);

} // namespace core
