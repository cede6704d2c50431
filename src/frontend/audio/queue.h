// The sound that waits for the device, at the console's rate, and how the device reads it at its own. Both
// threads use it, under one lock; reading never allocates or frees.
#pragma once

#include <span>

#include "frontend/audio/stretch.h"
#include "platform/sound_stream.h"

namespace frontend {

inline constexpr f64 console_sample_rate = 32728.498046875;

struct AudioQueue {
    /// An eighth of a second; and what is enough to go on after running dry.
    static constexpr size_t full_level = 4096, low_level = 1024;

    /// What the reader steers towards: the full level, less what waits in the device instead.
    size_t usual_level = full_level;
    /// Those before `played` are over.
    std::vector<StereoFrame> frames;
    size_t played = 0;
    /// How far the reader is from the first frame to the second.
    f64 phase = 0;
    /// What the device got last.
    StereoFrame last;
    /// Sound that comes back rises from what was heard before, which has this part in it.
    StereoFrame before;
    f32 part_before = 0;
    /// How often it ran dry.
    u64 underruns = 0;
    /// The sound fades away, and stays away until `refill_level` frames are queued.
    bool waiting = true;
    size_t refill_level = low_level;

    size_t size() const { return frames.size() - played; }
};

/// When the console is far ahead, only the newest sound is kept.
void append_frames(AudioQueue& queue, std::span<const StereoFrame> frames);

/// Fills one buffer of the device's. A single channel gets the mean, channels after the second get silence.
void read_frames(AudioQueue& queue, platform::SoundFormat format, std::span<f32> samples);

} // namespace frontend
