// MORVEK_RECORD names a file that takes the input of each title that boots; MORVEK_REPLAY names one whose
// input takes the player's place.
#pragma once

#include "core/boot_config.h"
#include "core/replay/recorder.h"
#include "core/replay/replay.h"

namespace frontend {

/// Whether MORVEK_REPLAY is set. Then the title has a copy of the saves to itself.
bool plays_back_input();

/// Before the boot: sets the clock that a recording or a replay needs, reads the replay, and gives it the
/// copy of the saves, which later boots of the run go on with.
base::Result<std::optional<core::Replay>>
prepare_recording(core::BootConfig& config, std::shared_ptr<const std::filesystem::path>& saves);

/// After the boot, with that clock. A name that is taken gets a number. A file that cannot be written is a
/// warning in the log.
std::optional<core::InputRecorder> start_recording(std::optional<u64> clock);

} // namespace frontend
