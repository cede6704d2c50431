/*
 * Opens default audio devices with a buffer length passed through an SDL hint, and notices when a
 * sound server has gone. An event watch sends the removed devices of one direction through a
 * channel to `wait`, which then asks SDL whether it still knows them.
 */
#include "platform/sound_server.h"

#include "base/thread.h"

namespace platform {

SDL_AudioStream* open_sound_device(SDL_AudioDeviceID device, const SDL_AudioSpec& spec,
                                   SDL_AudioStreamCallback callback, void* context) {
    // SDL has one setting for playing and recording, and reads it again when it moves a stream to another
    // device.
    static std::mutex alone;
    const std::lock_guard lock(alone);
    // At 48000 Hz, 85 ms make 4080 frames.
    const std::string frames = std::to_string(spec.freq * server_buffer / std::chrono::seconds{1});
    const char* const wanted = has_sound_server() ? frames.c_str() : nullptr;
    const bool plays = device == SDL_AUDIO_DEVICE_DEFAULT_PLAYBACK;
    SDL_SetHint(SDL_HINT_AUDIO_DEVICE_SAMPLE_FRAMES, plays ? wanted : nullptr);
    SDL_AudioStream* const stream = SDL_OpenAudioDeviceStream(device, &spec, callback, context);
    // The playing value stays set even after a recording device was opened, for SDL to find when
    // it later moves a playing stream.
    SDL_SetHint(SDL_HINT_AUDIO_DEVICE_SAMPLE_FRAMES, wanted);
    return stream;
}

LostDevices::LostDevices(bool of_recording, std::function<void(std::string_view)> error)
    : recording(of_recording), report(std::move(error)) {
    SDL_AddEventWatch(watch, this);
}

LostDevices::~LostDevices() {
    SDL_RemoveEventWatch(watch, this);
}

bool LostDevices::watch(void* context, SDL_Event* event) {
    const LostDevices& lost = *static_cast<LostDevices*>(context);
    if (event->type != SDL_EVENT_AUDIO_DEVICE_REMOVED || event->adevice.recording != lost.recording)
        return true;
    lost.report("a device is no longer there");
    lost.removed.send(event->adevice.which);
    return true;
}

void LostDevices::wait(const std::stop_token& stop) const {
    while (auto device = removed.receive(stop)) {
        // SDL forgets a removed device once another has taken its streams.
        if (!base::rest(std::chrono::milliseconds{500}, stop)) return;
        for (; device; device = removed.poll()) {
            // A device that still has a name was not replaced. It goes back into the channel, so
            // that the next `wait` tests it again.
            if (!has_sound_server() || !SDL_GetAudioDeviceName(*device)) continue;
            removed.send(*device);
            return;
        }
    }
}

} // namespace platform
