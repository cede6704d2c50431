// What the console's microphone hears: the computer's own, if the player allows it, and on top of that a
// noise while the blow key is held. The source is called on the main thread; the thread "microphone" opens
// and closes the device, whose own thread fills the ring.
#pragma once

#include <atomic>

#include "base/guarded.h"
#include "core/host_sources.h"
#include "frontend/devices/device_thread.h"
#include "frontend/devices/microphone_ring.h"

namespace frontend {

class ComputerMicrophone : public core::MicrophoneSource {
public:
    /// Without a thread it listens to nothing but the key.
    ComputerMicrophone(std::shared_ptr<DeviceThread> listener,
                       std::shared_ptr<const std::atomic<bool>> blow_key)
        : thread(std::move(listener)), blowing(std::move(blow_key)) {}
    ~ComputerMicrophone() override { session.request_stop(); }

    /// A device that failed is tried again only after it was switched off.
    void set_active(bool wanted) override;
    void read(f64 rate_hz, std::span<f32> samples) override;

private:
    using SharedRing = base::Guarded<MicrophoneRing>;

    std::shared_ptr<DeviceThread> thread;
    bool active = false;
    std::stop_source session{std::nostopstate};
    /// Each session has a ring of its own, so sound that comes after its end reaches nobody.
    std::shared_ptr<SharedRing> ring;

    std::shared_ptr<const std::atomic<bool>> blowing;
    u32 noise_state = 1;
};

} // namespace frontend
