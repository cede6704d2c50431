// The whole running console as one string of bytes, and back. Called on the main thread, between frames. What
// is loaded may come from a peer and be made to do harm: a state that is refused has changed nothing.
//
//   save_state.h     the file: header, machine state, four memories    raw_parts.h     the same in buffers
//   container.h      what the file and the buffers share               packed_block.h  their compression
//   machine_state.h  all but the memories: capture, check, restore     regions.h       the memories
//   records/         the machine state's bytes
//   records/named_facts.h       what the format has no field for, and how to save something new
//   open_files.h, memory_map.h  the parts of the machine state that are pointers in a running console
#pragma once

#include <functional>
#include <span>
#include <string>
#include <vector>

#include "base/result.h"

namespace core {

struct System;

/// How a file holds the four memories.
enum class StateRegions : u8 { compressed, raw };

base::Result<std::vector<u8>> save_state(System& system, StateRegions regions);

/// Takes only what this version saved from the same title on the same model, on any computer. `last_moment`
/// may let the console run on: it is called once the state is sure to be taken, before anything changes.
base::Result<void> load_state(
    System& system, std::span<const u8> file, const std::function<void()>& last_moment = [] {});

/// Whether the file is a state of another title that has the running one's id: free titles often share one.
bool is_namesakes_state(const System& system, std::span<const u8> file);

/// Tells the running title from its namesakes, in letters and digits.
std::string name_among_namesakes(const System& system);

} // namespace core
