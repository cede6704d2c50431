// What playing and recording share. SDL moves their streams to the next default device by itself. But a sound
// server that ends takes all devices along, and SDL connects anew only after every stream has let go of it.
#pragma once

#include <functional>
#include <string_view>

#include "base/channel.h"
#include "platform/sdl.h"

namespace platform {

/// How much sound a sound server holds ready to play: what we ask for, and what SDL chooses by itself, which
/// runs out on a busy computer.
inline constexpr std::chrono::milliseconds server_buffer{85}, usual_buffer{21};

/// Opens a default device with the buffer that suits it.
SDL_AudioStream* open_sound_device(SDL_AudioDeviceID device, const SDL_AudioSpec& spec,
                                   SDL_AudioStreamCallback callback, void* context);

class LostDevices {
public:
    /// `error` is called for each device that is removed.
    LostDevices(bool of_recording, std::function<void(std::string_view)> error);
    LostDevices(const LostDevices&) = delete;
    ~LostDevices();

    /// Returns when the sound server is gone, or when asked to stop.
    void wait(const std::stop_token& stop) const;

private:
    static bool SDLCALL watch(void* context, SDL_Event* event);

    const bool recording;
    const std::function<void(std::string_view)> report;
    const base::Channel<SDL_AudioDeviceID> removed;
};

} // namespace platform
