// All that a saved state keeps of a console besides its four memories. A load goes in three steps: decode
// into a `MachineState`, check it against the running console, and only then restore it, which cannot fail.
#pragma once

#include "core/cheats/cheat.h"
#include "core/console_parts.h"
#include "core/diagnostics.h"
#include "core/run_loop.h"
#include "core/saves/title_save.h"
#include "core/state/memory_map.h"
#include "core/state/open_files.h"
#include "gpu/snapshot.h"

namespace core {

/// The limit for an encoded machine state, before it is compressed.
inline constexpr size_t max_machine_state_size = 128 << 20;

/// What an enhancement has to put back when it is switched off.
struct SavedCheatValues {
    std::string name;
    SavedBytes saved_bytes;
};

/// Single values from all over the `System`.
struct RunState {
    bool exited = false;
    bool faulted = false;
    std::string debug_output;
    std::vector<std::string> fatal_reports;
    bool lcd_force_black = false;
    RunClocks clocks;
    InstructionTrail trail;
    std::vector<SavedCheatValues> cheat_values;
};

/// `Parts` is `ConsoleParts`, or a reference to those of the console that is being saved.
template <class Parts> struct BasicMachineState {
    Parts parts;
    std::vector<SavedOpenFile> open_files;
    gpu::GpuSnapshot gpu;
    SavedMemoryMap memory_map;
    RunState run_state;
    /// `Edition::code`, which tells the title from others with the same id.
    u64 title_code = 0;
    TitleSave begun_save;
};
using MachineState = BasicMachineState<ConsoleParts>;
using MachineStateView = BasicMachineState<const ConsoleParts&>;

/// Gives the encoded state. What a hardware renderer has drawn goes to guest memory first; nothing else in
/// the console changes.
base::Result<std::vector<u8>> capture_machine_state(System& system);

// The bytes (encoding.cpp).

base::Result<std::vector<u8>> encode_machine_state(const MachineStateView& state);
base::Result<std::vector<u8>> encode_machine_state(const MachineState& state);

/// Checks the encoding only, in bounded memory. Bytes that follow the state are not looked at.
base::Result<MachineState> decode_machine_state(std::span<const u8> bytes);

/// Makes a decoded state fit to run on this console, or refuses it (check.cpp): the title's open files must
/// be found on this computer, and every value on which the console relies must be one that a title can bring
/// about.
base::Result<void> check_machine_state(const System& system, MachineState& state);

/// The state must have passed the check, and its memories must be in place.
void restore_machine_state(System& system, MachineState state);

} // namespace core
