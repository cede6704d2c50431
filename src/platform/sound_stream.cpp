#include "platform/sound_stream.h"

#include <algorithm>
#include <array>

#include "platform/sdl.h"

namespace platform {

struct SoundStream::Device {
    Device(Subsystem started, SoundCallbacks given)
        : subsystem(std::move(started)), callbacks(std::move(given)) {}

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

    Subsystem subsystem;
    SoundCallbacks callbacks;
    SoundFormat format;
    SDL_AudioStream* stream = nullptr;
    std::array<f32, 8192> buffer{};
};

base::Result<SoundStream> SoundStream::open(SoundCallbacks callbacks) {
    auto subsystem = Subsystem::start(SDL_INIT_AUDIO);
    SDL_AudioSpec wanted{};
    if (!subsystem || !SDL_GetAudioDeviceFormat(SDL_AUDIO_DEVICE_DEFAULT_PLAYBACK, &wanted, nullptr))
        return base::fail("there is no sound output device");
    wanted.format = SDL_AUDIO_F32;

    const auto device = std::make_shared<Device>(std::move(*subsystem), std::move(callbacks));
    device->format = {static_cast<u32>(wanted.freq), static_cast<u32>(wanted.channels)};
    device->stream =
        SDL_OpenAudioDeviceStream(SDL_AUDIO_DEVICE_DEFAULT_PLAYBACK, &wanted, Device::feed, device.get());
    if (!device->stream) return sdl_error();
    SDL_AddEventWatch(Device::watch, device.get());
    if (!SDL_ResumeAudioStreamDevice(device->stream)) return sdl_error();

    SoundStream stream;
    stream.device = device;
    return stream;
}

} // namespace platform
