// Which title a state is from, and which edition of it, so that no other with the same id loads it. The
// format has no place for that: it stands among the values of the enhancements, under a name that none has,
// and whoever does not know it passes over it. Older states say nothing.
#pragma once

#include "core/loader/loader.h"
#include "core/state/machine_state.h"

namespace core {

SavedCheatValues saved_edition(const Edition& edition);

/// Whether it holds another title's code.
bool is_of_namesake(const MachineState& state, const Edition& here);

/// Whether files that it has open are from other tables.
bool has_other_files(const MachineState& state, const Edition& here);

} // namespace core
