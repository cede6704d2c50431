#include "frontend/devices/camera.h"

#include "base/image/image.h"
#include "base/log/log.h"
#include "frontend/devices/camera_formats.h"

namespace frontend {

namespace {

constexpr base::Log logger{"morvek::camera"};

base::Result<platform::CameraStream> open_in_best_format(const platform::CameraHub& hub) {
    if (const auto format = best_format(hub.formats())) {
        auto stream = hub.open(format);
        if (stream) return stream;
        logger.warn("the camera would not take {}, {}", format_text(*format), stream.error());
    }
    return hub.open(std::nullopt);
}

/// Until it is asked to stop; fails when the camera does so first.
base::Result<void> take_frames(platform::CameraStream& stream, FrameSlot& slot, const std::stop_token& stop) {
    for (;;) {
        const auto bytes = stream.next_frame(stop);
        TRY(bytes);
        if (!*bytes) return {};
        if (auto frame = frame_to_rgb(stream.format(), **bytes)) {
            auto shared = std::make_shared<const core::CameraFrame>(std::move(*frame));
            slot.with([&](auto& newest) { newest.swap(shared); });
        } else {
            logger.debug("a frame of the camera could not be read");
        }
    }
}

/// Says whether the camera worked to the end.
bool run_camera(const platform::CameraHub& hub, FrameSlot& slot, const std::stop_token& stop) {
    auto stream = open_in_best_format(hub);
    if (!stream) {
        logger.warn("could not turn the camera on, {}", stream.error());
        return false;
    }
    logger.info("the camera is on, {}", format_text(stream->format()));
    const auto taken = take_frames(*stream, slot, stop);
    if (!taken) logger.warn("the camera stopped, {}", taken.error());
    logger.info("the camera is off");
    return taken.ok();
}

void camera_capture(std::optional<platform::CameraHub>& hub, FrameSlot& slot, const std::stop_token& stop) {
    if (!hub) {
        auto started = platform::CameraHub::start();
        if (!started) return logger.warn("no camera to see with, {}", started.error());
        hub = std::move(*started);
    }
    // After a failure the next session looks afresh for a camera.
    if (!stop.stop_requested() && !run_camera(*hub, slot, stop)) hub.reset();
}

} // namespace

void WebcamSource::set_active(bool active) {
    if (active == running.has_value()) return;
    if (!active) {
        std::exchange(running, std::nullopt)->request_stop();
        slot.reset();
        return;
    }
    slot = std::make_shared<FrameSlot>();
    const auto begun = webcam->thread.begin([&hub = webcam->hub, frames = slot](const std::stop_token& stop) {
        camera_capture(hub, *frames, stop);
    });
    if (!begun) return logger.warn("could not start reading the camera, {}", begun.error());
    running = *begun;
}

std::shared_ptr<const core::CameraFrame> WebcamSource::latest_frame() {
    return slot ? slot->with([](const auto& newest) { return newest; }) : nullptr;
}

base::Result<PictureSource> PictureSource::open(const std::filesystem::path& path) {
    constexpr u32 max_side = 1280;
    auto read = base::read_image(path);
    TRY(read);
    const base::Image image = base::shrink_to_fit(std::move(*read), max_side);

    PictureSource source;
    source.frame = std::make_shared<core::CameraFrame>(
        core::CameraFrame{.pixels = base::rgb_pixels(image), .width = image.width, .height = image.height});
    return source;
}

} // namespace frontend
