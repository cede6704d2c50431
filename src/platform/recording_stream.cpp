/*
 * Records from the default input through an SDL audio stream. `find` starts SDL's audio and asks
 * for the format without opening anything; `start` stores the callbacks and then opens the device,
 * after which SDL calls `drain` with new sound. That callback holds a plain pointer to `Device`,
 * which therefore never moves.
 */
#include "platform/recording_stream.h"

#include <array>

#include "platform/sound_server.h"

namespace platform {

struct RecordingStream::Device {
    Device(Subsystem started, SDL_AudioSpec own) : subsystem(std::move(started)), spec(own) {}
    Device(const Device&) = delete;
    // Runs before any member is destroyed, so `drain` can no longer use the buffer or callbacks
    // once they go.
    ~Device() { SDL_DestroyAudioStream(stream); }

    /// SDL gives only whole frames, however large the buffer.
    static void SDLCALL drain(void* context, SDL_AudioStream* stream, int /*new_bytes*/, int /*total*/) {
        Device& device = *static_cast<Device*>(context);
        // Reads until nothing is left. The buffer holds 8192 samples, or 4096 frames in stereo, so
        // one call may hand over several pieces.
        while (const int size = SDL_GetAudioStreamData(stream, device.buffer.data(), sizeof device.buffer)) {
            if (size < 0) return device.callbacks.error(SDL_GetError());
            device.callbacks.take(std::span(device.buffer).first(size / sizeof(f32)));
        }
    }

    // First, so that it is destroyed last.
    Subsystem subsystem;
    SDL_AudioSpec spec;
    RecordingCallbacks callbacks;
    std::optional<LostDevices> lost;
    SDL_AudioStream* stream = nullptr;
    std::array<f32, 8192> buffer{};
};

std::optional<RecordingStream> RecordingStream::find() {
    auto subsystem = Subsystem::start(SDL_INIT_AUDIO);
    SDL_AudioSpec spec{};
    if (!subsystem || !SDL_GetAudioDeviceFormat(SDL_AUDIO_DEVICE_DEFAULT_RECORDING, &spec, nullptr))
        return std::nullopt;
    // Rate and channels stay the device's own; SDL converts the samples to floats.
    spec.format = SDL_AUDIO_F32;

    RecordingStream stream;
    stream.device = std::make_shared<Device>(std::move(*subsystem), spec);
    return stream;
}

SoundFormat RecordingStream::format() const {
    return {static_cast<u32>(device->spec.freq), static_cast<u32>(device->spec.channels)};
}

base::Result<void> RecordingStream::start(RecordingCallbacks callbacks) {
    // Has to come before the device opens, as `drain` may run from then on.
    device->callbacks = std::move(callbacks);
    device->lost.emplace(true, device->callbacks.error);
    device->stream =
        open_sound_device(SDL_AUDIO_DEVICE_DEFAULT_RECORDING, device->spec, Device::drain, device.get());
    // SDL opens the device paused, so it needs this to begin.
    if (!device->stream || !SDL_ResumeAudioStreamDevice(device->stream)) return sdl_error();
    return {};
}

void RecordingStream::wait_until_lost(const std::stop_token& stop) const {
    // `lost` is empty until `start`, so this may only be called after it.
    device->lost->wait(stop);
}

std::optional<std::string> RecordingStream::device_name() const {
    const char* const name = SDL_GetAudioDeviceName(SDL_GetAudioStreamDevice(device->stream));
    if (!name) return std::nullopt;
    return name;
}

} // namespace platform
