// What a state file and the raw parts have in common: their header, and the way into the console.
#pragma once

#include "base/bytes.h"
#include "core/state/machine_state.h"
#include "core/state/regions.h"
#include "core/state/save_state.h"

namespace core {

/// The magic, this program's version and the title's id.
std::vector<u8> state_header(const System& system, StateRegions regions);

/// Refuses the state of another version or title. Leaves the reader behind the header.
base::Result<StateRegions> read_state_header(const System& system, base::ByteReader& reader);

base::Result<MachineState> unpack_machine_state(std::span<const u8> block);

/// Makes the remaining checks, and changes the console only when all have passed.
base::Result<void> install_state(System& system, MachineState state, const RegionViews& regions,
                                 const std::function<void()>& last_moment);

base::Error state_ends_early();

} // namespace core
