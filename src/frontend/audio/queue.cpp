/*
 * Turns queued frames into the device's buffers by linear interpolation, at a speed that leans
 * towards the usual level. When the queue runs dry the reader fades out, waits for a refill, and
 * blends the new sound in. Appending drops what was played, so the reader only has to move an
 * index.
 */
#include "frontend/audio/queue.h"

#include <algorithm>

#include "base/sat.h"

namespace frontend {

namespace {

/// How fast the queue is read: slightly faster while too much is queued, and slower while too little. The
/// console's clock and the device's never quite agree.
f64 speed_correction(const AudioQueue& queue) {
    // At most half a percent either way. With a level of 4096, 6144 queued frames give 1.0025 and
    // an empty queue gives 0.995.
    constexpr f64 most = 0.005;
    const f64 queued = queue.size(), level = queue.usual_level;
    return 1 + most * std::clamp((queued - level) / level, -1.0, 1.0);
}

StereoFrame between(StereoFrame from, StereoFrame to, f32 part) {
    return {from.left + (to.left - from.left) * part, from.right + (to.right - from.right) * part};
}

/// `step` is how many of the queue's frames pass for one of the device's.
StereoFrame audio_ring_read(AudioQueue& queue, f64 step) {
    // Interpolation needs two frames. `waiting` is set along with the count, so one gap counts
    // once, however long it lasts.
    if (!queue.waiting && queue.size() < 2) {
        queue.waiting = true;
        ++queue.underruns;
    }
    constexpr f32 fade = 0.995f;
    if (queue.waiting) {
        // Each frame of silence is 0.995 of the one before, so after 1000 of them less than 1% is
        // left.
        if (queue.size() < queue.refill_level)
            return queue.last = {queue.last.left * fade, queue.last.right * fade};
        queue.waiting = false;
        // `audio_reset` may have asked for more; a later gap in play needs just 1024 frames, about
        // 31 ms, to end.
        queue.refill_level = AudioQueue::low_level;
        queue.before = queue.last;
        queue.part_before = 1;
    }

    // `played + 1` exists here if `refill_level` is at least 2, since a shorter queue has been
    // sent to wait.
    const StereoFrame from = queue.frames[queue.played], to = queue.frames[queue.played + 1];
    const f32 part = static_cast<f32>(queue.phase);
    queue.last = between(between(from, to, part), queue.before, queue.part_before);
    constexpr f32 inaudible = 0.001f;
    queue.part_before = queue.part_before > inaudible ? queue.part_before * fade : 0;
    queue.phase += step * speed_correction(queue);
    // At 48000 Hz a step is about 0.68: from a phase of 0.5 it reaches 1.18, so one frame is
    // passed and 0.18 stays. The last frame is never passed, and the next call takes the lone
    // frame for a dry queue.
    for (; queue.phase >= 1 && queue.size() > 1; queue.phase -= 1) ++queue.played;
    return queue.last;
}

} // namespace

void append_frames(AudioQueue& queue, std::span<const StereoFrame> frames) {
    constexpr size_t most = 16384;
    queue.frames.insert(queue.frames.end(), frames.begin(), frames.end());
    // Up to 16384 unplayed frames all stay; beyond that only the newest `usual_level` do. The
    // erase counts from the back, so frames already played go in both cases and `played` can
    // return to 0.
    const size_t kept = queue.size() > most ? queue.usual_level : queue.size();
    queue.frames.erase(queue.frames.begin(), queue.frames.end() - kept);
    queue.played = 0;
}

void read_frames(AudioQueue& queue, platform::SoundFormat format, std::span<f32> samples) {
    const f64 step = console_sample_rate / format.rate;
    // A device that holds 0.025 s itself has about 818 frames, which leaves a level near 3278.
    queue.usual_level = AudioQueue::full_level - base::sat<size_t>(format.extra_delay * console_sample_rate);
    std::ranges::fill(samples, 0.0f);
    // The fill above has silenced everything, so extra channels and an incomplete last frame need
    // no code.
    for (size_t at = 0; at + format.channels <= samples.size(); at += format.channels) {
        const StereoFrame frame = audio_ring_read(queue, step);
        if (format.channels == 1) {
            samples[at] = 0.5f * (frame.left + frame.right);
        } else {
            samples[at] = frame.left;
            samples[at + 1] = frame.right;
        }
    }
}

} // namespace frontend
