// Where the console's cameras and microphone get what they see and hear. The front end installs a source of
// each kind in the `System`; the services call them on the emulation thread, and they never wait for a
// device.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "base/types.h"

namespace core {

struct System;

struct CameraFrame {
    /// RGB8, rows from the top, without padding.
    std::vector<u8> pixels;
    u32 width = 0, height = 0;
    /// Whether the frame covers the camera's whole picture, and is cropped for that. Otherwise it fits
    /// inside, with white around it.
    bool fill = false;
};

class CameraSource {
public:
    virtual ~CameraSource() = default;

    /// `active` says whether the title captures on either camera port.
    virtual void set_active(bool active) = 0;

    /// Null while there is no picture yet.
    virtual std::shared_ptr<const CameraFrame> latest_frame() = 0;
};

class MicrophoneSource {
public:
    virtual ~MicrophoneSource() = default;

    /// `active` says whether the title records.
    virtual void set_active(bool active) = 0;

    /// Fills all of `samples` with mono sound from -1 to 1, and with silence where it has none.
    virtual void read(f64 rate_hz, std::span<f32> samples) = 0;
};

/// Either may be null. They belong to the computer, so a saved state holds neither.
struct HostSources {
    std::unique_ptr<CameraSource> camera;
    std::unique_ptr<MicrophoneSource> microphone;
};

/// The old source is dropped, and the new one is told whether the title uses it at this moment.
void replace_camera_source(System& system, std::unique_ptr<CameraSource> source);
void replace_microphone_source(System& system, std::unique_ptr<MicrophoneSource> source);

/// Tell a source whether the title uses it.
void update_camera_source(System& system);
void update_microphone_source(System& system);
/// Both, for when a saved state has been loaded.
void update_host_sources(System& system);

} // namespace core
