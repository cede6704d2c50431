/*
 * Mixes interleaved device frames down to mono and hands them out at the reader's rate. New sound
 * goes in at the back, and reading drops what it has used from the front. The fraction left in
 * position carries over, so that consecutive reads join without a jump. Nothing here locks; the
 * caller must hold the ring's guard.
 */
#include "frontend/devices/microphone_ring.h"

#include <algorithm>
#include <numeric>

#include "base/sat.h"

namespace frontend {

namespace {

/// In seconds: sound that is later than the first is cut back to the second.
constexpr f64 max_delay = 0.25, usual_delay = 0.05;

void drop_oldest(MicrophoneRing& ring, size_t count) {
    ring.samples.erase(ring.samples.begin(), ring.samples.begin() + static_cast<ptrdiff_t>(count));
}

// At 48000 Hz, 0.05 seconds keeps the newest 2400 samples. A shorter ring loses nothing.
void keep_newest(MicrophoneRing& ring, f64 seconds) {
    drop_oldest(ring,
                ring.samples.size() - std::min(ring.samples.size(), base::sat<size_t>(seconds * ring.rate)));
}

} // namespace

void append_frames(MicrophoneRing& ring, std::span<const f32> frames, u32 channels) {
    // With 0 channels the loop would never advance.
    channels = std::max(channels, 1u);
    for (; frames.size() >= channels; frames = frames.subspan(channels)) {
        const f32 sum = std::accumulate(frames.begin(), frames.begin() + channels, 0.0f);
        ring.samples.push_back(sum / static_cast<f32>(channels));
    }
    keep_newest(ring, 1);
}

void read_resampled(MicrophoneRing& ring, f64 rate, std::span<f32> samples) {
    std::ranges::fill(samples, 0.0f);
    // Written as a negation so that a NaN rate is refused too.
    if (!(rate > 0 && ring.rate > 0)) {
        ring.position = 0;
        return;
    }
    if (static_cast<f64>(ring.samples.size()) > max_delay * ring.rate) {
        keep_newest(ring, usual_delay);
        ring.position = 0;
    }

    for (f32& sample : samples) {
        const size_t index = base::sat<u32>(ring.position);
        // Interpolation needs a right-hand neighbour, so the last sample waits for the next
        // append.
        if (index + 1 >= ring.samples.size()) break;
        const f32 before = ring.samples[index], after = ring.samples[index + 1];
        sample = before + (after - before) * static_cast<f32>(ring.position - static_cast<f64>(index));
        // From 48000 to 32000 Hz the step is 1.5, so the second output lies halfway between
        // samples 1 and 2.
        ring.position += ring.rate / rate;
    }
    // The last step may pass the end of the ring. With 5 samples and position 6, all 5 are dropped
    // and position 1 remains, to be skipped in what arrives next.
    const size_t used = std::min(base::sat<size_t>(ring.position), ring.samples.size());
    drop_oldest(ring, used);
    ring.position -= static_cast<f64>(used);
}

} // namespace frontend
