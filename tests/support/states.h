// For tests of saved states: texts that tell whether two consoles have done the same, and states to change by
// hand.
#pragma once

#include <functional>
#include <string>

#include "core/state/machine_state.h"
#include "core/state/raw_parts.h"

/// Runs the frames with an input that depends on the console's frame count. Gives what the title has printed
/// since it started, a checksum of the frames' sound, and one of the top screen as it was before the first
/// frame and every tenth after that.
std::string play_frames(core::System& system, u32 frames);

/// The cycle count and a checksum of each of the four memories.
std::string memory_digest(core::System& system);

/// Gives the services that our titles leave alone something to save, with numbers that tell the fields apart.
/// tests/program/test_states.py knows these numbers.
void furnish_services(core::System& system);

std::vector<u8> packed(std::span<const u8> bytes);
core::MachineState decoded_state(core::System& system);

/// Gives `base` with another machine state: the console's, after `change`.
core::RawPartsState forged_state(core::System& system, core::RawPartsState base,
                                 const std::function<void(core::MachineState&)>& change);

/// The error's sentence, or "" for a success.
template <class T> std::string refusal(const base::Result<T>& result) {
    return result ? "" : result.error().message;
}
