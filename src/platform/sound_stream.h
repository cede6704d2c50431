// Plays sound on the computer's default output. It follows when the user picks another output, and finds one
// again after the sound server was restarted. It is started and dropped on the main thread, and calls back on
// others.
#pragma once

#include <functional>
#include <span>

#include "base/thread.h"

namespace platform {

/// The device's own format.
struct SoundFormat {
    u32 rate = 0;
    u32 channels = 0;
    /// How many seconds longer than in most devices sound waits in this one before it is heard.
    f32 extra_delay = 0;
};

struct SoundCallbacks {
    /// Writes whole frames of samples from -1 to 1, channel after channel.
    std::function<void(SoundFormat, std::span<f32>)> fill;
    /// Called on any thread.
    std::function<void(std::string_view)> error;
    /// Called with the reason when there is no output at the start. On any thread, too.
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
