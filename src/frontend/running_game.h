// The title that runs. Only booting and stopping (`boot/boot.h`) put one into `App` or take it out.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>

#include "base/types.h"
#include "core/console.h"
#include "core/replay/recorder.h"
#include "core/replay/replay.h"
#include "frontend/host_clock.h"

namespace frontend {

struct RunningGame {
    /// Never null.
    core::OwnedSystem system;
    /// What a reset boots again; empty for the test pattern.
    std::filesystem::path path;
    /// The name that the window shows and a room is told.
    std::string title;

    /// Takes the input of every frame.
    std::optional<core::InputRecorder> recorder;
    /// Gives the input in the player's place.
    std::optional<core::Replay> replay;

    /// Whether the player knows that a file of the game can no longer be read.
    bool image_loss_told = false;

    /// Frames emulated since the boot.
    u64 frame_number = 0;
    /// The emulated frame rate, and the frames counted towards the next one since `fps_since`.
    f32 fps = 0;
    u32 fps_frames = 0;
    Instant fps_since;
};

/// The replay's input for the frame that comes, or else the player's.
core::PadInput next_input(RunningGame& game, const core::PadInput& players);

/// Counts the frame that comes, records its input and hands that to the console.
void begin_frame(RunningGame& game, const core::PadInput& input);

/// Nothing without a game, and for the test pattern.
std::optional<u64> running_program_id(const std::optional<RunningGame>& game);

} // namespace frontend
