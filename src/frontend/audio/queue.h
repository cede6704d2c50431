// The sound that waits for the device, at the console's rate, and how the device reads it at its own. Both
// threads use it, under one lock; reading never allocates or frees.
#pragma once

#include <span>

#include "frontend/audio/stretch.h"
#include "platform/sound_stream.h"

namespace frontend {

inline constexpr f64 console_sample_rate = 32728.498046875;

struct AudioQueue {
    /// An eighth of a second of sound, and how much is enough to go on after the queue ran dry.
    static constexpr size_t full_level = 4096, low_level = 1024;

    /// The level that the reader aims for: the full one, less what waits in the device itself.
    size_t usual_level = full_level;
    /// Frames before `played` have been played.
    std::vector<StereoFrame> frames;
    size_t played = 0;
    /// How far the reader is from the first frame to the second.
    f64 phase = 0;
    /// The last frame that the device got.
    StereoFrame last;
    /// After a gap, the output fades from `before`, the last frame played, to the new sound. `part_before` is
    /// how much of it is left.
    StereoFrame before;
    f32 part_before = 0;
    /// How often the queue ran dry.
    u64 underruns = 0;
    /// While this is set the sound fades out, and stays off until `refill_level` frames are queued.
    bool waiting = true;
    size_t refill_level = low_level;

    size_t size() const { return frames.size() - played; }
};

/// When the console is far ahead, only the newest sound is kept.
void append_frames(AudioQueue& queue, std::span<const StereoFrame> frames);

/// Fills one buffer of the device's. A single channel gets the mean, channels after the second get silence.
void read_frames(AudioQueue& queue, platform::SoundFormat format, std::span<f32> samples);

} // namespace frontend
