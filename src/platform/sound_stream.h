// Sound to the computer's default output, which it follows when the user picks another. Opened and dropped on
// the main thread; the device calls back on a thread of its own until then.
#pragma once

#include <functional>
#include <memory>
#include <span>

#include "base/result.h"

namespace platform {

/// What the device plays by itself.
struct SoundFormat {
    u32 rate = 0;
    u32 channels = 0;
};

struct SoundCallbacks {
    /// Writes whole frames of samples from -1 to 1, channel after channel.
    std::function<void(SoundFormat, std::span<f32>)> fill;
    /// On any thread.
    std::function<void(std::string_view)> error;
};

class SoundStream {
public:
    /// It plays at once.
    static base::Result<SoundStream> open(SoundCallbacks callbacks);

private:
    struct Device;
    std::shared_ptr<Device> device;
};

} // namespace platform
