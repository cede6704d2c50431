/*
 * Keeps a stream to the default output open from a thread of its own. Each turn in `keep_playing`
 * builds a `Device`, and SDL then pulls samples through `feed` from the caller's `fill`. The
 * thread sleeps until the sound server is gone, drops the device and, except on Windows, tries
 * again after a pause.
 */
#include "platform/sound_stream.h"

#include <algorithm>
#include <array>
#include <future>

#include "base/environment.h"
#include "platform/sound_server.h"

namespace platform {

namespace {

class Device {
public:
    explicit Device(const SoundCallbacks& given) : callbacks(given) {}
    Device(const Device&) = delete;
    // The stream is destroyed here, before the members go and with them the subsystem that it
    // needs.
    ~Device() { SDL_DestroyAudioStream(stream); }

    /// Waits for the sound server.
    base::Result<void> start(bool again) {
        // The first try also accepts sound cards, later ones just a server.
        auto sound = Subsystem::start(SDL_INIT_AUDIO, again);
        SDL_AudioSpec wanted{};
        if (!sound || !SDL_GetAudioDeviceFormat(SDL_AUDIO_DEVICE_DEFAULT_PLAYBACK, &wanted, nullptr))
            return base::fail("there is no sound output device");
        subsystem.emplace(std::move(*sound));
        wanted.format = SDL_AUDIO_F32;
        format = {static_cast<u32>(wanted.freq), static_cast<u32>(wanted.channels)};
        if (has_sound_server())
            format.extra_delay = std::chrono::duration<f32>(server_buffer - usual_buffer).count();
        stream = open_sound_device(SDL_AUDIO_DEVICE_DEFAULT_PLAYBACK, wanted, feed, this);
        if (!stream || !SDL_ResumeAudioStreamDevice(stream)) return sdl_error();
        return {};
    }

private:
    static void SDLCALL feed(void* context, SDL_AudioStream* stream, int wanted_bytes, int /*total*/) {
        Device& device = *static_cast<Device*>(context);
        const size_t channels = device.format.channels, frame_size = channels * sizeof(f32);
        // The request is rounded up to whole frames and served in pieces that fit the buffer: in
        // stereo, 5000 frames become 4096 and then 904.
        for (size_t frames = align_up(wanted_bytes, frame_size) / frame_size; frames > 0;) {
            const size_t count = std::min(frames, device.buffer.size() / channels);
            device.callbacks.fill(device.format, std::span(device.buffer).first(count * channels));
            if (!SDL_PutAudioStreamData(stream, device.buffer.data(), static_cast<int>(count * frame_size)))
                device.callbacks.error(SDL_GetError());
            frames -= count;
        }
    }

    const SoundCallbacks& callbacks;
    std::optional<Subsystem> subsystem;
    SoundFormat format;
    SDL_AudioStream* stream = nullptr;
    std::array<f32, 8192> buffer{};
};

void keep_playing(const SoundCallbacks& callbacks, const std::stop_token& stop, std::promise<void>& tried) {
    const LostDevices lost(false, callbacks.error);
    bool again = false;
    // The pause grows, since a computer may never have an output, and asking for one can start a program.
    constexpr std::chrono::seconds least_pause{1}, longest_pause{5};
    auto pause = least_pause;
    do {
        Device device(callbacks);
        const auto started = device.start(again);
        // The promise can be fulfilled once, as a second `set_value` would throw. Later failures
        // are not reported through `missing`.
        if (!std::exchange(again, true)) {
            if (!started) callbacks.missing(started.error().message);
            tried.set_value();
        }
        if (started) lost.wait(stop);
        // Repeated failures give waits of 2, 3, 4 and then 5 seconds; after a device that had
        // started it is 1 again.
        pause = started ? least_pause : std::min(pause + least_pause, longest_pause);
    } while (!base::on_windows && base::rest(pause, stop));
}

} // namespace

void SoundStream::start(const SoundCallbacks& callbacks) {
    const auto tried = std::make_shared<std::promise<void>>();
    // The lambda holds its own copies of the callbacks and of the pointer to the promise, since
    // the thread may outlast the wait below.
    auto started = base::start_thread(
        "sound", [=](const std::stop_token& stop) { keep_playing(callbacks, stop, *tried); });
    if (!started) return callbacks.missing(started.error().message);
    thread = std::move(*started);
    // A server that has not answered by then may take half a minute, or for ever.
    tried->get_future().wait_for(std::chrono::seconds{1});
}

} // namespace platform
