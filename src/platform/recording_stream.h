// Records sound from the computer's default input, and follows when the user picks another. Finding and
// opening the device may take long, so neither belongs on the main thread. It calls back on a thread of its
// own for as long as the stream lives.
#pragma once

#include <string>

#include "platform/sound_stream.h"

namespace platform {

struct RecordingCallbacks {
    /// Gets whole frames of samples from -1 to 1, channel after channel.
    std::function<void(std::span<const f32>)> take;
    /// Called on any thread.
    std::function<void(std::string_view)> error;
};

class RecordingStream {
public:
    /// Nothing when the computer has no input. The stream does not record yet.
    static std::optional<RecordingStream> find();

    /// The device's own format.
    SoundFormat format() const;

    base::Result<void> start(RecordingCallbacks callbacks);

    /// Known once it records, if at all.
    std::optional<std::string> device_name() const;

    /// Returns when the sound server is gone, so that the input has to be found again, or when asked to stop.
    void wait_until_lost(const std::stop_token& stop) const;

private:
    struct Device;
    std::shared_ptr<Device> device;
};

} // namespace platform
