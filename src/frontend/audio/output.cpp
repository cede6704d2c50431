#include "frontend/audio/output.h"

#include "base/log/log.h"

namespace frontend {

namespace {

constexpr base::Log logger{"morvek::audio"};

void wait_for_full_queue(AudioQueue& queue) {
    queue.waiting = true;
    queue.refill_level = AudioQueue::usual_level;
    queue.underruns = 0;
}

} // namespace

base::Result<AudioOutput> audio_output_open() {
    AudioOutput output;
    const auto fill = [queue = output.queue](platform::SoundFormat format, std::span<f32> samples) {
        queue->with([&](AudioQueue& locked) { read_frames(locked, format, samples); });
    };
    const auto error = [](std::string_view reason) { logger.warn("sound output, {}", reason); };
    auto stream = platform::SoundStream::open({fill, error});
    TRY(stream);
    output.stream = std::move(*stream);
    return output;
}

void audio_push_samples(AudioOutput& output, std::span<const core::StereoSample> samples) {
    const f32 gain = output.volume / 32768;
    for (const core::StereoSample sample : samples)
        output.stretcher.input.push_back({sample.left * gain, sample.right * gain});

    // The device does not have to wait while the stretcher searches.
    steer_ratio(output.stretcher, output.queue->with([](AudioQueue& queue) { return queue.size(); }));
    std::vector<StereoFrame> stretched;
    stretched.reserve(2 * output.stretcher.input.size());
    stretch(output.stretcher, stretched);
    output.queue->with([&](AudioQueue& queue) { append_frames(queue, stretched); });
}

void audio_reset(AudioOutput& output) {
    output.queue->with(wait_for_full_queue);
}

void audio_clear(AudioOutput& output) {
    output.queue->with([](AudioQueue& queue) {
        queue = {.last = queue.last};
        wait_for_full_queue(queue);
    });
    output.stretcher = {};
}

u64 audio_take_underruns(AudioOutput& output) {
    return output.queue->with([](AudioQueue& queue) { return std::exchange(queue.underruns, 0); });
}

} // namespace frontend
