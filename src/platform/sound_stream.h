// Sound to the computer's default output, which it follows when the user picks another, and finds again after
// the sound server was restarted. Started and dropped on the main thread; until then it calls back on others.
#pragma once

#include <functional>
#include <span>

#include "base/thread.h"

namespace platform {

/// What the device plays by itself.
struct SoundFormat {
    u32 rate = 0;
    u32 channels = 0;
    /// How much longer than most the device keeps what it was given, in seconds.
    f32 extra_delay = 0;
};

struct SoundCallbacks {
    /// Writes whole frames of samples from -1 to 1, channel after channel.
    std::function<void(SoundFormat, std::span<f32>)> fill;
    /// On any thread.
    std::function<void(std::string_view)> error;
    /// At first there is no output, and why. On any thread, too.
    std::function<void(std::string_view)> missing;
};

class SoundStream {
public:
    /// It plays as soon as there is an output.
    void start(const SoundCallbacks& callbacks);

private:
    std::jthread thread;
};

} // namespace platform
