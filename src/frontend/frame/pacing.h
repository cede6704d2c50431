// When the next frame is due, and what the last ones took.
#pragma once

#include "base/types.h"
#include "frontend/host_clock.h"

/// The times of something that happens once a frame, since the rates were last worked out.
struct TimeTally {
    Duration sum{}, longest{};
    u32 count = 0;
};

struct Pacing {
    /// When the next frame is due. Whatever takes long sets it to now, so that the time is not caught up.
    Instant frame_clock;
    /// During fast-forward, the earliest time of the next presentation.
    Instant next_present_at;
    /// Since when `shown_frames` counts.
    Instant shown_since;
    u32 shown_frames = 0;
    /// In a row.
    u32 skipped_presents = 0;
    TimeTally emulation_time, present_time;

    bool paused = false;
    /// This frame runs fast-forward.
    bool turbo_active = false;
};
