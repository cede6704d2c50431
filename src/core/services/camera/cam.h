// The three cameras and their two capture ports, "cam:u" and "cam:s". A title puts a camera on a port, starts
// the port, and hands it a buffer for each picture that it wants. All three cameras see what the installed
// `CameraSource` shows; without one they see black.
//     cam.cpp      the commands
//     capture.cpp  what happens as time passes
//     picture.cpp  from the source's frame to the bytes that the title gets
#pragma once

#include <array>
#include <optional>
#include <vector>

#include "core/ipc/ipc.h"

namespace core {

/// One of a camera's two sets of picture settings. The title gives the numbers, so the enums may hold values
/// without a name.
struct CameraContext {
    enum class Format : u8 { yuv422, rgb565 };
    enum class Flip : u8 { none, horizontal, vertical, both };
    enum class Effect : u8 { none, mono, sepia, negative, negative_film, second_sepia };

    u16 width = 640, height = 480;
    Format format = Format::yuv422;
    Flip flip = Flip::none;
    Effect effect = Effect::none;
};

struct CameraSettings {
    std::array<CameraContext, 2> contexts;
    u64 active_context = 0;
    /// A place in the table of frame rates.
    u8 frame_rate = 0;
};

/// In pixels; `right` and `bottom` lie outside.
struct CameraTrim {
    i16 left = 0, top = 0, right = 0, bottom = 0;
};

struct CameraBuffer {
    u32 address = 0, size = 0;
};

/// Times are in cycles.
struct CameraPort {
    enum EventIndex { received, vsync, buffer_error };
    static constexpr size_t max_vsync_times = 5;

    std::optional<u64> camera;
    bool capturing = false;
    /// Where the next picture goes, and when.
    std::optional<CameraBuffer> receiving;
    std::optional<u64> next_capture;
    bool trimming = false;
    CameraTrim trim;
    /// Has no effect; the title can only read it back.
    u32 transfer_bytes = 0;
    std::optional<u64> next_vsync;
    /// The newest first.
    std::vector<u64> vsync_times;
    /// The port holds a reference to each.
    std::optional<std::array<ObjectId, 3>> events;
};

struct CameraState {
    std::array<CameraSettings, 3> cameras;
    std::array<CameraPort, 2> ports;

    bool capturing() const { return ports[0].capturing || ports[1].capturing; }
    /// The settings of the port's camera; null when the port has none.
    const CameraSettings* camera_on(const CameraPort& port) const {
        return port.camera ? &cameras[*port.camera] : nullptr;
    }
};

bool cam_service(System& system, CommandBuffer request, u32 header);

/// Every service period: signals the frames that have begun, and delivers the pictures that are due.
void cam_capture_tick(System& system);

/// The cycles from one of a port's frames to the next.
u64 cam_frame_interval(const CameraState& state, const CameraPort& port);

/// The port's events, which are made on first use.
const std::array<ObjectId, 3>& cam_port_events(System& system, CameraPort& port);

} // namespace core
