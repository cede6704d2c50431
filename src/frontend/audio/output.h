// Plays the console's sound: each frame's samples are turned down, stretched where they come too slowly, and
// queued for the device. All of this is for the main thread; the device's own only reads the queue.
#pragma once

#include "base/guarded.h"
#include "core/stereo_sample.h"
#include "frontend/audio/queue.h"

namespace frontend {

struct AudioOutput {
    std::shared_ptr<base::Guarded<AudioQueue>> queue = std::make_shared<base::Guarded<AudioQueue>>();
    /// Reads the queue for as long as the stream lives.
    platform::SoundStream stream;
    TimeStretcher stretcher;
    /// From 0 to 1.
    f32 volume = 1;
};

/// If the computer has no sound output, the sound starts as soon as there is one.
void audio_output_open(AudioOutput& output);

/// Once a frame, also without samples: that keeps the stretcher going.
void audio_push_samples(AudioOutput& output, std::span<const core::StereoSample> samples);

/// Call this when no sound will come for a while. The device then waits for a full queue, and running dry
/// does not count.
void audio_reset(AudioOutput& output);

/// Does what `audio_reset` does, and drops all that was not played yet.
void audio_clear(AudioOutput& output);

/// How often the queue ran dry since the last call.
u64 audio_take_underruns(AudioOutput& output);

} // namespace frontend
