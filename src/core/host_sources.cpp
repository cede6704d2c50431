#include "core/host_sources.h"

#include "core/system.h"

namespace core {

void replace_camera_source(System& system, std::unique_ptr<CameraSource> source) {
    system.sources.camera = std::move(source);
    update_camera_source(system);
}

void replace_microphone_source(System& system, std::unique_ptr<MicrophoneSource> source) {
    system.sources.microphone = std::move(source);
    update_microphone_source(system);
}

void update_camera_source(System& system) {
    if (system.sources.camera) system.sources.camera->set_active(system.camera.capturing());
}

void update_microphone_source(System& system) {
    if (system.sources.microphone) system.sources.microphone->set_active(system.mic.sampling.has_value());
}

void update_host_sources(System& system) {
    update_camera_source(system);
    update_microphone_source(system);
}

} // namespace core
