// The sound on its way from the computer's microphone to the title, which takes it at a rate and a pace of
// its own. It is never more than a quarter of a second late, and a title that stalls costs no memory.
#pragma once

#include <deque>
#include <span>

#include "base/types.h"

namespace frontend {

struct MicrophoneRing {
    /// Mono, the oldest first; one second of it at most.
    std::deque<f32> samples;
    /// The device's rate; 0 until the device has been found.
    f64 rate = 0;
    /// Where the next sample is read, counted from the oldest.
    f64 position = 0;
};

/// Appends the mean of each frame's channels.
void append_frames(MicrophoneRing& ring, std::span<const f32> frames, u32 channels);

/// Fills all of `samples`: by linear interpolation as far as the ring reaches, and then with silence.
void read_resampled(MicrophoneRing& ring, f64 rate, std::span<f32> samples);

} // namespace frontend
