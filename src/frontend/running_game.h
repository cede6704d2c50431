// The title that runs. Only booting and stopping (`boot/boot.h`) put one into `App` or take it out.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>

#include "base/types.h"
#include "core/console.h"
#include "frontend/host_clock.h"

namespace frontend {

struct RunningGame {
    /// Never null.
    core::OwnedSystem system;
    /// What a reset boots again; empty for the test pattern.
    std::filesystem::path path;
    /// The name that the window shows and a room is told.
    std::string title;

    /// Frames emulated since the boot.
    u64 frame_number = 0;
    /// The emulated frame rate, and the frames counted towards the next one since `fps_since`.
    f32 fps = 0;
    u32 fps_frames = 0;
    Instant fps_since;
};

/// Nothing without a game, and for the test pattern.
std::optional<u64> running_program_id(const std::optional<RunningGame>& game);

} // namespace frontend
