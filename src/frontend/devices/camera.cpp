/*
 * Supplies the console's cameras with frames from the computer's camera or from a picture file.
 * For the webcam, a session on the device thread opens the stream, turns each frame into RGB and
 * puts it into a slot, from which the main thread takes the newest. The picture is read once and
 * then handed out again and again.
 */
#include "frontend/devices/camera.h"

#include "base/image/image.h"
#include "base/log/log.h"
#include "frontend/devices/camera_formats.h"

namespace frontend {

namespace {

constexpr base::Log logger{"morvek::camera"};

// A listed format can still be refused when the camera is opened, so the second attempt names
// none.
base::Result<platform::CameraStream> open_in_best_format(const platform::CameraHub& hub) {
    if (const auto format = best_format(hub.formats())) {
        auto stream = hub.open(format);
        if (stream) return stream;
        logger.warn("the camera would not take {}, {}", format_text(*format), stream.error());
    }
    return hub.open(std::nullopt);
}

/// Takes frames until it is asked to stop. Fails when the camera stops by itself.
base::Result<void> take_frames(platform::CameraStream& stream, FrameSlot& slot, const std::stop_token& stop) {
    for (;;) {
        const auto bytes = stream.next_frame(stop);
        TRY(bytes);
        // No error and no frame means that the stop was asked for.
        if (!*bytes) return {};
        if (auto frame = frame_to_rgb(stream.format(), **bytes)) {
            auto shared = std::make_shared<const core::CameraFrame>(std::move(*frame));
            // After the swap `shared` holds the previous frame, which is let go outside the lock,
            // so the main thread doesn't wait while its pixels are freed.
            slot.with([&](auto& newest) { newest.swap(shared); });
        } else {
            // One unreadable frame doesn't end the session; the slot keeps the last good one.
            logger.debug("a frame of the camera could not be read");
        }
    }
}

/// Turns the camera on, or logs why that fails. A hub that was kept may still list a camera that has been
/// unplugged. Then a new hub is asked.
std::optional<platform::CameraStream> turn_on(std::optional<platform::CameraHub>& hub,
                                              const std::stop_token& stop) {
    if (hub) {
        if (auto stream = hub->open(best_format(hub->formats()))) return std::move(*stream);
        // The old hub goes before a new one is started.
        hub.reset();
    }
    auto started = platform::CameraHub::start();
    if (!started) {
        logger.warn("no camera to see with, {}", started.error());
        return std::nullopt;
    }
    // Kept for the next session, which can then skip the start.
    hub = std::move(*started);
    // The session may have been called off while the hub was starting; the camera is then not
    // opened at all.
    if (stop.stop_requested()) return std::nullopt;

    auto stream = open_in_best_format(*hub);
    if (stream) return std::move(*stream);
    logger.warn("could not turn the camera on, {}", stream.error());
    return std::nullopt;
}

void camera_capture(std::optional<platform::CameraHub>& hub, FrameSlot& slot, const std::stop_token& stop) {
    auto stream = turn_on(hub, stop);
    if (!stream) return;
    logger.info("the camera is on, {}", format_text(stream->format()));
    if (const auto taken = take_frames(*stream, slot, stop); !taken)
        logger.warn("the camera stopped, {}", taken.error());
    // Closes the camera before the log says that it is off.
    stream.reset();
    logger.info("the camera is off");
}

} // namespace

void WebcamSource::set_active(bool wanted) {
    if (wanted == active) return;
    active = wanted;
    if (!wanted) return webcam->thread.end_soon();
    // `session` has no stop state until this source has begun a session, so a new source can't
    // mistake another's session on the shared thread for its own. A resumed session goes on
    // filling the same slot.
    if (session.stop_possible() && webcam->thread.resume()) return;
    slot = std::make_shared<FrameSlot>();
    // The session shares ownership of the slot, but only refers to the hub. That holds because
    // `Webcam` declares the thread after the hub, so the thread ends first.
    const auto begun = webcam->thread.begin([&hub = webcam->hub, frames = slot](const std::stop_token& stop) {
        camera_capture(hub, *frames, stop);
    });
    if (!begun) return logger.warn("could not start reading the camera, {}", begun.error());
    session = *begun;
}

std::shared_ptr<const core::CameraFrame> WebcamSource::latest_frame() {
    // `slot` is there whenever `active` is set, even if the thread could not be started; it then
    // holds no frame.
    return active ? slot->with([](const auto& newest) { return newest; }) : nullptr;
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
