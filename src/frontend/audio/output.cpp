/*
 * Links the main thread, which makes sound, to the device's thread, which plays it, through one
 * guarded queue. A push scales the samples, steers the stretcher by the queue's level, stretches,
 * and appends; the device's callback waits briefly for late sound and then reads. The lock is
 * never held while stretching or sleeping.
 */
#include "frontend/audio/output.h"

#include "base/log/log.h"

namespace frontend {

namespace {

constexpr base::Log logger{"morvek::audio"}, start_logger{"morvek"};

// The caller holds the lock. The refill level is the usual one here, not the low one that serves
// after an underrun, so the whole delay is built up again.
void wait_for_full_queue(AudioQueue& queue) {
    queue.waiting = true;
    queue.refill_level = queue.usual_level;
    queue.underruns = 0;
}

/// Gives late sound a little time to arrive, while the device still has something left to play.
void wait_for_sound(base::Guarded<AudioQueue>& queue, platform::SoundFormat format, size_t samples) {
    using Clock = std::chrono::steady_clock;
    // `samples` counts every channel: 960 of them in stereo at 48000 Hz last 0.01 s, which is
    // about 327 of the console's frames. Two more are wanted because the reader blends a frame
    // with its successor.
    const f64 seconds = 1.0 * samples / (format.channels * format.rate);
    const f64 wanted = seconds * console_sample_rate + 2;
    const auto is_served = [&](const AudioQueue& now) { return now.waiting || now.size() > wanted; };
    // With 0.03 s of extra delay and a buffer of 0.01 s, this waits 0.02 s at most. A delay
    // shorter than the buffer means no wait at all.
    const auto too_late = Clock::now() + std::chrono::duration<f64>(format.extra_delay - seconds);
    while (!queue.with(is_served) && Clock::now() < too_late)
        std::this_thread::sleep_for(std::chrono::milliseconds{1});
}

} // namespace

void audio_output_open(AudioOutput& output) {
    // The callback owns a share of the queue and does not refer to `output`, so the queue lives as
    // long as the callback does.
    const auto fill = [queue = output.queue](platform::SoundFormat format, std::span<f32> samples) {
        wait_for_sound(*queue, format, samples.size());
        queue->with([&](AudioQueue& locked) { read_frames(locked, format, samples); });
    };
    const auto error = [](std::string_view reason) { logger.warn("sound output, {}", reason); };
    const auto missing = [](std::string_view reason) { start_logger.warn("no sound, {}", reason); };
    output.stream.start({fill, error, missing});
}

void audio_push_samples(AudioOutput& output, std::span<const core::StereoSample> samples) {
    // Scales by volume and to the range of -1 to 1 in one step: at volume 0.5 a sample of 16384
    // becomes 0.25.
    const f32 gain = output.volume / 32768;
    for (const core::StereoSample sample : samples)
        output.stretcher.input.push_back({sample.left * gain, sample.right * gain});

    // The device does not have to wait while the stretcher searches.
    output.queue->with([&](AudioQueue& queue) {
        // A queue that nobody plays has no delay to catch up with.
        const size_t most = queue.waiting ? queue.usual_level : queue.size();
        // With a usual level of 4096, a waiting queue of 6000 frames counts as 4096. Otherwise it
        // would pass the 5120 above which the stretcher shortens the sound.
        steer_ratio(output.stretcher, std::min(queue.size(), most), queue.usual_level);
    });
    std::vector<StereoFrame> stretched;
    stretched.reserve(2 * output.stretcher.input.size());
    stretch(output.stretcher, stretched);
    output.queue->with([&](AudioQueue& queue) { append_frames(queue, stretched); });
}

void audio_reset(AudioOutput& output) {
    output.queue->with(wait_for_full_queue);
}

// `last` survives so that the output fades from it instead of clicking, and `usual_level` because
// it belongs to the device. The stretcher goes too, or its leftover input and tail would sound in
// whatever comes next.
void audio_clear(AudioOutput& output) {
    output.queue->with([](AudioQueue& queue) {
        queue = {.usual_level = queue.usual_level, .last = queue.last};
        wait_for_full_queue(queue);
    });
    output.stretcher = {};
}

// Sets the count back as it reads it, so no gap is reported twice. Gaps that were not fetched
// before `audio_reset` are lost.
u64 audio_take_underruns(AudioOutput& output) {
    return output.queue->with([](AudioQueue& queue) { return std::exchange(queue.underruns, 0); });
}

} // namespace frontend
