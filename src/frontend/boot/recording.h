// MORVEK_RECORD names a file that takes the input of each title that boots; MORVEK_REPLAY names one whose
// input takes the player's place.
#pragma once

#include "core/boot_config.h"
#include "core/replay/recorder.h"
#include "core/replay/replay.h"

namespace frontend {

/// Before the boot: sets the clock that a recording or a replay needs, and reads the replay.
base::Result<std::optional<core::Replay>> prepare_recording(core::BootConfig& config);

/// After the boot, with that clock. A file that cannot be written is a warning in the log.
std::optional<core::InputRecorder> start_recording(std::optional<u64> clock);

} // namespace frontend
