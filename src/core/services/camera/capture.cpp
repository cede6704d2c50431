// The camera ports as time passes: frames begin, and pictures arrive in the title's buffers.
#include <algorithm>

#include "core/gpu_view.h"
#include "core/ipc/answers.h"
#include "core/services/camera/cam.h"
#include "core/services/camera/picture.h"

#include "core/system.h"

namespace core {

namespace {

// An empty time is never due, so a port with nothing scheduled is passed over.
bool is_due(std::optional<u64> time, u64 now) {
    return time && *time <= now;
}

void begin_frame(System& system, CameraPort& port) {
    const u64 now = system.cpu.cycles;
    // Counts from now and not from the time that was due, so a tick that comes late begins one
    // frame and not a burst of missed ones.
    port.next_vsync = now + cam_frame_interval(system.camera, port);
    port.vsync_times.insert(port.vsync_times.begin(), now);
    // Drops the oldest time once there are more than five: with five stored, the insertion makes
    // six and the last goes.
    port.vsync_times.resize(std::min(port.vsync_times.size(), CameraPort::max_vsync_times));
    const auto& events = cam_port_events(system, port);
    system.kernel.signal_event(events[CameraPort::vsync]);
    // Titles wait for this event before they hand over a buffer again.
    if (port.capturing && !port.receiving) system.kernel.signal_event(events[CameraPort::buffer_error]);
}

void deliver_picture(System& system, CameraPort& port, const CameraContext& context) {
    const auto frame = system.sources.camera ? system.sources.camera->latest_frame() : nullptr;
    // A title may ask for 8 GiB of picture, but no buffer of its can be larger than its memory.
    const u64 room = std::min<u64>(port.receiving->size, system.memory.physical.fcram.size());
    const std::vector<u8> bytes =
        take_picture(frame.get(), context, port.trimming ? port.trim : CameraTrim{}, room);
    write_bytes_coherent(system, port.receiving->address, bytes);

    // With no buffer left, a port that is still capturing gets the `buffer_error` event at its
    // next frame, until the title hands over another one.
    port.receiving.reset();
    port.next_capture.reset();
    system.kernel.signal_event(cam_port_events(system, port)[CameraPort::received]);
}

} // namespace

void cam_capture_tick(System& system) {
    for (CameraPort& port : system.camera.ports) {
        const CameraSettings* camera = system.camera.camera_on(port);
        if (!camera) continue;
        // The frame begins before the delivery. If both are due in one tick, the port still has
        // its buffer here and no `buffer_error` is signalled.
        if (is_due(port.next_vsync, system.cpu.cycles)) begin_frame(system, port);
        if (port.receiving && is_due(port.next_capture, system.cpu.cycles))
            deliver_picture(system, port, camera->contexts[camera->active_context]);
    }
}

u64 cam_frame_interval(const CameraState& state, const CameraPort& port) {
    constexpr f64 frames_per_second[] = {15, 15, 15, 10, 8.5, 5, 20, 20, 30, 30, 15, 20, 30};
    const CameraSettings* camera = state.camera_on(port);
    // The title chooses the number, so one past the table takes the last entry: 200 becomes 12,
    // which is 30 frames per second. A port without a camera runs at entry 0, 15 per second.
    const size_t rate = std::min<size_t>(camera ? camera->frame_rate : 0, std::size(frames_per_second) - 1);
    return static_cast<u64>(cycles_per_second / frames_per_second[rate]);
}

const std::array<ObjectId, 3>& cam_port_events(System& system, CameraPort& port) {
    return events_on_demand<3>(system.kernel, port.events, {"CAM:Received", "CAM:Vsync", "CAM:BufferError"});
}

} // namespace core
