/*
 * Brings the running system's camera and microphone in line with the settings. Each installer
 * compares the wanted choice with the one recorded in `app.devices` and replaces the source only
 * when they differ, so calling it again without a change costs little. `install_first_sources`
 * clears these records to force both.
 */
#include "frontend/devices/install.h"

#include "base/log/log.h"
#include "base/text.h"
#include "frontend/app.h"
#include "frontend/devices/camera.h"
#include "frontend/devices/microphone.h"

namespace frontend {

namespace {

constexpr base::Log logger{"morvek"};

std::unique_ptr<core::CameraSource> picture_source(UiState& ui, const std::filesystem::path& path) {
    const std::string name = base::lossy_utf8(base::path_to_text(path));
    auto source = PictureSource::open(path);
    if (!source) {
        // The caller gets no source, and the player learns why.
        ui.message =
            fmt::format("could not open {}, {}. It is the picture that the console's cameras see, and "
                        "can be changed in the settings.",
                        name, source.error());
        return nullptr;
    }
    logger.info("the cameras see {}", name);
    return std::make_unique<PictureSource>(std::move(*source));
}

std::unique_ptr<core::CameraSource> camera_source(App& app, const InstalledCamera& wanted) {
    if (wanted.choice == CameraChoice::Picture && wanted.picture)
        return picture_source(app.ui, *wanted.picture);
    if (wanted.choice != CameraChoice::Webcam) return nullptr;
    // Made once and kept in `app.devices`, so the hub and its thread outlast the sources that use
    // them.
    if (!app.devices.webcam) app.devices.webcam = std::make_shared<Webcam>();
    return std::make_unique<WebcamSource>(app.devices.webcam);
}

} // namespace

void install_camera_source(App& app) {
    const InstalledCamera wanted{app.effective_settings.camera, app.effective_settings.camera_picture};
    // Without a game nothing is recorded, so the choice is still installed by a later call.
    if (!app.game || app.devices.installed_camera == wanted) return;
    replace_camera_source(*app.game->system, camera_source(app, wanted));
    // Recorded even if the picture could not be opened; otherwise each call would try again and
    // repeat the message.
    app.devices.installed_camera = wanted;
}

void set_microphone_source(App& app) {
    Devices& devices = app.devices;
    const MicrophoneChoice wanted = app.effective_settings.microphone;
    if (!app.game || devices.installed_microphone == wanted) return;

    if (!devices.microphone_thread) devices.microphone_thread = std::make_shared<DeviceThread>("microphone");
    // For other choices the source is still installed, with no thread to listen on but with
    // `app.held.blowing`.
    const auto listener = wanted == MicrophoneChoice::Computer ? devices.microphone_thread : nullptr;
    replace_microphone_source(*app.game->system,
                              std::make_unique<ComputerMicrophone>(listener, app.held.blowing));
    devices.installed_microphone = wanted;
}

void install_first_sources(App& app) {
    // An empty record equals no choice, so both sources are installed even if the settings are the
    // same as before.
    app.devices.installed_camera.reset();
    app.devices.installed_microphone.reset();
    install_camera_source(app);
    set_microphone_source(app);
}

} // namespace frontend
