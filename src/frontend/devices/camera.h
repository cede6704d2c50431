// What the console's cameras can see: the computer's camera, or a still picture. The sources are called on
// the main thread; the thread "camera" does all the work with the device, and leaves the newest frame in a
// slot.
#pragma once

#include <filesystem>

#include "base/guarded.h"
#include "core/host_sources.h"
#include "frontend/devices/device_thread.h"
#include "platform/camera.h"

namespace frontend {

using FrameSlot = base::Guarded<std::shared_ptr<const core::CameraFrame>>;

/// The computer's camera, for all the sources that come and go in one run of the program.
struct Webcam {
    /// Only the thread uses it. It is kept while the camera works, because titles switch theirs on for each
    /// picture.
    std::optional<platform::CameraHub> hub;
    DeviceThread thread{"camera"};
};

class WebcamSource : public core::CameraSource {
public:
    explicit WebcamSource(std::shared_ptr<Webcam> shared) : webcam(std::move(shared)) {}
    ~WebcamSource() override { session.request_stop(); }

    /// A camera that failed is tried again only after it was switched off.
    void set_active(bool wanted) override;
    std::shared_ptr<const core::CameraFrame> latest_frame() override;

private:
    std::shared_ptr<Webcam> webcam;
    bool active = false;
    std::stop_source session{std::nostopstate};
    /// Each session has a slot of its own, so a frame that comes after its end reaches nobody.
    std::shared_ptr<FrameSlot> slot;
};

class PictureSource : public core::CameraSource {
public:
    /// A picture with a side of more than 1280 pixels is scaled down to that.
    static base::Result<PictureSource> open(const std::filesystem::path& path);

    void set_active(bool) override {}
    std::shared_ptr<const core::CameraFrame> latest_frame() override { return frame; }

private:
    std::shared_ptr<const core::CameraFrame> frame;
};

} // namespace frontend
