// When the next frame is due, which frames are presented, and what the last ones took. The schedule is the
// console's own, whatever the monitor does: a late frame is caught up by not sleeping.
#pragma once

#include <optional>

#include "base/types.h"
#include "frontend/host_clock.h"

namespace frontend {

/// How long a frame of the console lasts: it shows 59.83 in a second.
inline constexpr Duration frame_period{16'713'680};

/// The times of something that happens once a frame, since the rates were last worked out.
struct TimeTally {
    Duration sum{}, longest{};
    u32 count = 0;

    void add(Instant start, Instant end);
};

/// How long after a frame's start its picture was ready, at most, in this second and in the one before.
struct PictureTimes {
    Duration longest{}, longest_before{};
    Instant since;
};

/// A display that shows fewer pictures than the title draws, each in its turn. All that is known of it comes
/// from how long presentations had to wait.
struct SlowDisplay {
    /// When a presentation last had to wait for it, and how many it has taken since.
    Instant full_at;
    u32 taken = 0;
    /// The time between two of its pictures; 0 until two presentations in a row have had to wait.
    Duration period{};
    /// How long a presentation takes that need not wait.
    Duration shortest = frame_period;
};

struct Pacing {
    /// When the next frame is due. Whatever takes long sets it to now, so that the time is not caught up.
    Instant frame_clock;
    /// During fast-forward, the earliest time of the next presentation. Each moves it on by a period.
    Instant next_present_at;
    /// Since when `shown_frames` counts.
    Instant shown_since;
    u32 shown_frames = 0;
    /// How many presentations in a row were left out.
    u32 skipped_presents = 0;
    TimeTally emulation_time, present_time;
    /// How long a presentation takes, as the last ones tell.
    Duration showing_took{};
    SlowDisplay display;
    PictureTimes pictures;

    bool paused = false;
    /// Whether this frame runs fast-forward.
    bool turbo_active = false;
};

/// Starts the schedule afresh when it is too far behind to be caught up.
void limit_lag(Pacing& pacing, Instant now);

/// Called after a frame's emulation. True when the next frame is overdue already. During fast-forward, the
/// next frame is due at once.
bool schedule_next_frame(Pacing& pacing, Instant now);

/// Whether to leave this presentation out. Fast-forward presents about once a period, and so does a late
/// title while it catches up. When presenting would hold up a late title, because it is slow or the display
/// takes no more pictures, up to a few in a row are left out as well.
bool skips_presentation(Pacing& pacing, Instant now, bool would_hold_up_title);

void note_presentation(Pacing& pacing, Instant start, Instant end);

/// When to show a picture so that pictures come at even distances, although frames do not all cost the same:
/// at the time by which all of the last second's pictures were ready. This is half a period from now at most,
/// and before the next frame. Call it only for a frame that is not late.
Instant time_to_show(Pacing& pacing, Instant now);

/// Waits until half a period after the `first` picture, as exactly as it can, or until the next frame is due.
void wait_for_half_frame(const Pacing& pacing, const HostClock& clock, Instant first);

/// The rate in frames per second, once `frames` has been counted for half a second. The count then starts
/// again.
std::optional<f32> take_rate(u32& frames, Instant& since, Instant now);

} // namespace frontend
