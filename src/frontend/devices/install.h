// Gives the running title the camera and the microphone that the settings name. Neither device is opened
// before the title uses it. Main thread only.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>

#include "frontend/settings/choices.h"

namespace frontend {

struct App;
struct Webcam;
class DeviceThread;

struct InstalledCamera {
    CameraChoice choice;
    std::optional<std::filesystem::path> picture;

    bool operator==(const InstalledCamera&) const = default;
};

struct Devices {
    /// What the running title has.
    std::optional<InstalledCamera> installed_camera;
    std::optional<MicrophoneChoice> installed_microphone;

    /// Made on first use. They outlive the sources, so that dropping one never waits for its device to close.
    std::shared_ptr<Webcam> webcam;
    std::shared_ptr<DeviceThread> microphone_thread;
};

/// These do nothing without a title, or when it has what the settings name. A picture that cannot be opened
/// leaves a message, and is not tried again until the setting changes.
void install_camera_source(App& app);
void set_microphone_source(App& app);

/// Installs both for a title that has just been booted.
void install_first_sources(App& app);

} // namespace frontend
