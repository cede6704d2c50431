/*
 * Feeds the title's microphone reads from a capture stream and mixes in noise while the blow key
 * is held. Switching it on starts a session on the device thread, where listen opens the stream
 * and appends its frames to the session's ring. The title's reads drain that same ring, and its
 * lock is what keeps the two sides apart.
 */
#include "frontend/devices/microphone.h"

#include <algorithm>

#include "base/log/log.h"
#include "platform/recording_stream.h"

namespace frontend {

namespace {

constexpr base::Log logger{"morvek::microphone"};

constexpr f32 noise_amplitude = 0.8f;

/// White noise, from -1 to 1.
f32 next_noise(u32& state) {
    // The state wraps at 32 bits. Its upper 24 bits, which an f32 holds exactly, are scaled to
    // between 0 and just under 2, then shifted down by 1.
    state = state * 1664525 + 1013904223;
    return static_cast<f32>(state >> 8) * 0x1p-23f - 1;
}

/// Listens until it is asked to stop, or until the sound server is gone.
base::Result<void> listen(base::Guarded<MicrophoneRing>& ring, const std::stop_token& stop) {
    auto stream = platform::RecordingStream::find();
    if (!stream) return base::fail("there is no microphone to listen with");
    const platform::SoundFormat format = stream->format();
    // Set before the stream starts, because read_resampled gives silence while the rate is 0.
    ring.with([&](MicrophoneRing& locked) { locked.rate = format.rate; });

    const auto take = [&ring, format](std::span<const f32> frames) {
        ring.with([&](MicrophoneRing& locked) { append_frames(locked, frames, format.channels); });
    };
    const auto error = [](std::string_view reason) { logger.warn("the microphone, {}", reason); };
    if (const auto started = stream->start({take, error}); !started)
        return base::fail("the microphone can't be opened, {}", started.error());
    logger.info("the microphone is on, {} at {} Hz", stream->device_name().value_or("the microphone"),
                format.rate);

    stream->wait_until_lost(stop);
    stream.reset();
    logger.info("the microphone is off");
    return {};
}

void microphone_stream(base::Guarded<MicrophoneRing>& ring, const std::stop_token& stop) {
    // Only the first failure is logged. Later attempts, one a second, drop theirs, so that an
    // absent device does not fill the log.
    if (const auto heard = listen(ring, stop); !heard) return logger.warn("{}", heard.error());
    while (base::rest(std::chrono::seconds{1}, stop)) static_cast<void>(listen(ring, stop));
}

} // namespace

void ComputerMicrophone::set_active(bool wanted) {
    if (!thread || wanted == active) return;
    active = wanted;
    if (!wanted) return thread->end_soon();
    if (session.stop_possible() && thread->resume()) return;
    // From here on an active source has a ring, even if begin fails: its rate is then still 0, and
    // reads give silence.
    ring = std::make_shared<SharedRing>();
    const auto begun =
        thread->begin([sound = ring](const std::stop_token& stop) { microphone_stream(*sound, stop); });
    if (!begun) return logger.warn("could not start listening to the microphone, {}", begun.error());
    session = *begun;
}

void ComputerMicrophone::read(f64 rate_hz, std::span<f32> samples) {
    if (active)
        ring->with([&](MicrophoneRing& locked) { read_resampled(locked, rate_hz, samples); });
    else
        std::ranges::fill(samples, 0.0f);
    if (!*blowing) return;
    for (f32& sample : samples)
        sample = std::clamp(sample + next_noise(noise_state) * noise_amplitude, -1.0f, 1.0f);
}

} // namespace frontend
