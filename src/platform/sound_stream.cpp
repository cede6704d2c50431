#include "platform/sound_stream.h"

#include <algorithm>
#include <array>
#include <future>

#include "base/thread.h"
#include "platform/sdl.h"

namespace platform {

struct SoundStream::Device {
    explicit Device(SoundCallbacks given) : callbacks(std::move(given)) {}

    /// Waits for the sound server.
    base::Result<void> start() {
        auto sound = Subsystem::start(SDL_INIT_AUDIO);
        SDL_AudioSpec wanted{};
        if (!sound || !SDL_GetAudioDeviceFormat(SDL_AUDIO_DEVICE_DEFAULT_PLAYBACK, &wanted, nullptr))
            return base::fail("there is no sound output device");
        subsystem.emplace(std::move(*sound));
        wanted.format = SDL_AUDIO_F32;
        format = {static_cast<u32>(wanted.freq), static_cast<u32>(wanted.channels)};
        stream = SDL_OpenAudioDeviceStream(SDL_AUDIO_DEVICE_DEFAULT_PLAYBACK, &wanted, feed, this);
        if (!stream) return sdl_error();
        SDL_AddEventWatch(watch, this);
        if (!SDL_ResumeAudioStreamDevice(stream)) return sdl_error();
        return {};
    }

    ~Device() {
        SDL_RemoveEventWatch(watch, this);
        SDL_DestroyAudioStream(stream);
    }

    static void SDLCALL feed(void* context, SDL_AudioStream* stream, int wanted_bytes, int /*total*/) {
        Device& device = *static_cast<Device*>(context);
        const size_t channels = device.format.channels, frame_size = channels * sizeof(f32);
        for (size_t frames = align_up(wanted_bytes, frame_size) / frame_size; frames > 0;) {
            const size_t count = std::min(frames, device.buffer.size() / channels);
            device.callbacks.fill(device.format, std::span(device.buffer).first(count * channels));
            if (!SDL_PutAudioStreamData(stream, device.buffer.data(), static_cast<int>(count * frame_size)))
                device.callbacks.error(SDL_GetError());
            frames -= count;
        }
    }

    /// The default output is never reported lost, since it waits for the next device. Only the real one
    /// behind it is, and SDL does not say which that is.
    static bool SDLCALL watch(void* context, SDL_Event* event) {
        if (event->type == SDL_EVENT_AUDIO_DEVICE_REMOVED && !event->adevice.recording)
            static_cast<Device*>(context)->callbacks.error("a device is no longer there");
        return true;
    }

    std::optional<Subsystem> subsystem;
    SoundCallbacks callbacks;
    SoundFormat format;
    SDL_AudioStream* stream = nullptr;
    std::array<f32, 8192> buffer{};
};

base::Result<SoundStream> SoundStream::open(SoundCallbacks callbacks) {
    const auto device = std::make_shared<Device>(std::move(callbacks));
    const auto outcome = std::make_shared<std::promise<base::Result<void>>>();
    auto started = outcome->get_future();
    auto thread = base::start_thread("sound start", [device, outcome](std::stop_token) {
        const auto result = device->start();
        // First, so that whoever gives up without this answer is seen below.
        outcome->set_value(result);
        const bool is_late = sound_server_is_stuck.exchange(false);
        if (is_late && !result) device->callbacks.error(result.error().message);
    });
    TRY(thread);
    thread->detach();

    const auto answers_within = [&](std::chrono::seconds patience) {
        return started.wait_for(patience) == std::future_status::ready;
    };
    if (!answers_within(std::chrono::seconds{1})) sound_server_is_stuck = true;
    // It may have answered at that very moment.
    if (answers_within({})) {
        sound_server_is_stuck = false;
        TRY(started.get());
    }
    SoundStream stream;
    stream.device = device;
    return stream;
}

} // namespace platform
