// A recording (recorder.h has the format) that is played back. A run that starts at its clock and takes its
// input repeats the recorded run exactly.
#pragma once

#include <filesystem>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "core/pad_input.h"

namespace core {

struct ReplayEntry {
    /// The first frame that has this input, counted from 0.
    u64 frame = 0;
    PadInput input;
};

struct Replay {
    u64 clock = 0;
    std::vector<ReplayEntry> entries;
    /// The first entry that has not been due yet.
    size_t cursor = 0;
    PadInput current;
};

base::Result<Replay> parse_replay(const std::filesystem::path& path);
base::Result<Replay> parse_replay_text(std::string_view text);

/// Frames are asked for in their order. The last entry's input stays for good.
PadInput replayed_input(Replay& replay, u64 frame);

} // namespace core
