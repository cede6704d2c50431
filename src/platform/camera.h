// The computer's first camera. Every call may take as long as the device likes, so none belongs on the main
// thread; a hub and its streams are used by one thread at a time.
#pragma once

#include <memory>
#include <optional>
#include <stop_token>
#include <vector>

#include "base/result.h"

namespace platform {

/// In the order in which we prefer them.
enum class FrameEncoding : u8 { yuyv, nv12, mjpeg, rgb, bgr, gray };

struct CameraFormat {
    u32 width = 0, height = 0;
    FrameEncoding encoding = FrameEncoding::yuyv;
    /// The camera takes `frames` pictures in `seconds` seconds.
    u32 frames = 0, seconds = 1;

    f64 frame_rate() const { return seconds == 0 ? 0 : static_cast<f64>(frames) / seconds; }
    bool operator==(const CameraFormat&) const = default;
};

/// The camera is on for as long as this lives.
class CameraStream {
public:
    CameraFormat format() const;

    /// Waits for a frame and gives the newest: its rows from the top, without padding. Gives nothing once
    /// `stop` is asked for, and fails when the camera is gone.
    base::Result<std::optional<std::vector<u8>>> next_frame(const std::stop_token& stop);

private:
    friend class CameraHub;
    struct Device;
    std::shared_ptr<Device> device;
};

/// Knows the camera without keeping it on.
class CameraHub {
public:
    /// Asks every camera what it can do, which is slow. Fails when there is none.
    static base::Result<CameraHub> start();

    /// What the camera offers, as far as we know the encoding.
    std::vector<CameraFormat> formats() const;

    /// Without a format the camera keeps its own size, and its frames come as RGB. The stream must not
    /// outlive the hub.
    base::Result<CameraStream> open(std::optional<CameraFormat> format) const;

private:
    struct Found;
    std::shared_ptr<Found> found;
};

} // namespace platform
