/*
 * Opens the camera with the lowest SDL number and turns its surfaces into tightly packed bytes.
 * The hub holds SDL's camera subsystem and the camera's number; opening a stream hands that number
 * to a device, which owns the open camera and listens for its removal. The removal event sets a
 * flag, and the loop that polls for frames reads it. Formats pass through one table in both
 * directions, so its order must match the enum.
 */
#include "platform/camera.h"

#include <algorithm>
#include <atomic>
#include <thread>

#ifdef _WIN32
#include <objbase.h>
#endif

#include "platform/sdl.h"

namespace platform {
namespace {

/// Indexed by `FrameEncoding`. SDL knows no camera that gives grey.
constexpr SDL_PixelFormat pixel_formats[] = {SDL_PIXELFORMAT_YUY2, SDL_PIXELFORMAT_NV12, SDL_PIXELFORMAT_MJPG,
                                             SDL_PIXELFORMAT_RGB24, SDL_PIXELFORMAT_BGR24};

// The position in the table is the encoding: NV12 stands at 1, which is `FrameEncoding::nv12`.
// Nothing comes back for a pixel format outside the table.
std::optional<CameraFormat> format_of(const SDL_CameraSpec& spec) {
    const auto known = std::ranges::find(pixel_formats, spec.format);
    if (known == std::end(pixel_formats)) return std::nullopt;
    return CameraFormat{static_cast<u32>(spec.width), static_cast<u32>(spec.height),
                        static_cast<FrameEncoding>(known - std::begin(pixel_formats)),
                        static_cast<u32>(spec.framerate_numerator),
                        static_cast<u32>(spec.framerate_denominator)};
}

SDL_CameraSpec spec_of(const std::optional<CameraFormat>& format) {
    // Grey would be index 5, past the end of the five entries. It is therefore treated like no
    // format at all, and the size and rate asked for are dropped with it.
    if (!format || format->encoding == FrameEncoding::gray) return {.format = SDL_PIXELFORMAT_RGB24};
    return {.format = pixel_formats[static_cast<size_t>(format->encoding)],
            .width = static_cast<int>(format->width),
            .height = static_cast<int>(format->height),
            .framerate_numerator = static_cast<int>(format->frames),
            .framerate_denominator = static_cast<int>(format->seconds)};
}

/// The pitch is negative for rows that lie bottom first, and for a JPEG it is the size of the whole.
std::vector<u8> packed_bytes(const SDL_Surface& frame) {
    const u8* const pixels = static_cast<const u8*>(frame.pixels);
    if (frame.format == SDL_PIXELFORMAT_MJPG) return {pixels, pixels + std::max(frame.pitch, 0)};

    // NV12 has one byte per pixel of brightness, then half as many rows of interleaved colour at
    // the same pitch. At 640x480 that makes 720 rows of 640 bytes, while YUY2 makes 480 rows of
    // 1280.
    const bool nv12 = frame.format == SDL_PIXELFORMAT_NV12;
    const ptrdiff_t row_size = frame.w * (nv12 ? 1 : frame.format == SDL_PIXELFORMAT_YUY2 ? 2 : 3);
    const ptrdiff_t rows = frame.h + (nv12 ? (frame.h + 1) / 2 : 0);
    std::vector<u8> bytes;
    // With a pitch shorter than a row, the copy would run into the neighbouring row or past the
    // pixels, so the result stays empty.
    if (std::abs(frame.pitch) < row_size) return bytes;
    bytes.reserve(rows * row_size);
    // `pixels` is the top row for either sign of the pitch; a negative one steps backwards through
    // memory. Copying `row_size` bytes leaves the padding out.
    for (ptrdiff_t y = 0; y < rows; ++y)
        bytes.insert(bytes.end(), pixels + y * frame.pitch, pixels + y * frame.pitch + row_size);
    return bytes;
}

template <class T> std::unique_ptr<T[], void (*)(void*)> owned_list(T* list) {
    return {list, SDL_free};
}

} // namespace

// SDL keeps the address of this object for the watch, so it must stay in one place: streams share
// it through a pointer and never copy it.
struct CameraStream::Device {
    Device(SDL_Camera* opened, SDL_CameraID its_id) : camera(opened), id(its_id) {
        SDL_AddEventWatch(watch, this);
    }

    ~Device() {
        // The watch goes first, so that no event reaches a device whose camera is already closed.
        SDL_RemoveEventWatch(watch, this);
        SDL_CloseCamera(camera);
    }

    /// A camera that was unplugged goes on giving black frames; only this event tells.
    static bool SDLCALL watch(void* context, SDL_Event* event) {
        Device& device = *static_cast<Device*>(context);
        if (event->type == SDL_EVENT_CAMERA_DEVICE_REMOVED && event->cdevice.which == device.id)
            device.gone = true;
        return true;
    }

    SDL_Camera* const camera;
    const SDL_CameraID id;
    // Atomic because SDL may run the watch on another thread than the one that waits for frames.
    std::atomic<bool> gone = false;
    CameraFormat format;
};

CameraFormat CameraStream::format() const {
    return device->format;
}

base::Result<std::optional<std::vector<u8>>> CameraStream::next_frame(const std::stop_token& stop) {
    // SDL has no call that waits for a frame.
    constexpr std::chrono::milliseconds pause{5};
    for (; !stop.stop_requested(); std::this_thread::sleep_for(pause)) {
        if (device->gone) return base::fail("it is no longer there");
        // Below zero means refused. Zero means that the user has not answered yet, and then the
        // loop goes on waiting.
        if (SDL_GetCameraPermissionState(device->camera) < 0)
            return base::fail("the system does not allow it");

        SDL_Surface* newest = nullptr;
        // Empties SDL's queue and gives back each frame that a newer one replaces: of three that
        // wait, the first two are released and the third is kept.
        while (SDL_Surface* const newer = SDL_AcquireCameraFrame(device->camera, nullptr))
            SDL_ReleaseCameraFrame(device->camera, std::exchange(newest, newer));
        if (!newest) continue;
        // Copied before the release, because the pixels belong to SDL and may be reused after it.
        std::vector<u8> bytes = packed_bytes(*newest);
        SDL_ReleaseCameraFrame(device->camera, newest);
        return bytes;
    }
    return std::nullopt;
}

// Holding the subsystem here keeps SDL's cameras running for as long as a copy of the hub exists.
struct CameraHub::Found {
    Subsystem subsystem;
    SDL_CameraID id;
};

base::Result<CameraHub> CameraHub::start() {
#ifdef _WIN32
    // Cameras are COM objects, and SDL counts on the calling thread being ready for those.
    [[maybe_unused]] thread_local const HRESULT ready = CoInitializeEx(nullptr, COINIT_MULTITHREADED);
#endif
    auto subsystem = Subsystem::start(SDL_INIT_CAMERA);
    TRY(subsystem);
    int count = 0;
    const auto ids = owned_list(SDL_GetCameras(&count));
    // Also ends a failed call, which leaves the count at 0; the search for the smallest number
    // below needs at least one entry.
    if (count == 0) return base::fail("the computer has none");

    // The list is in no order, but the camera that the system names first has the lowest number.
    CameraHub hub;
    hub.found =
        std::make_shared<Found>(Found{std::move(*subsystem), *std::min_element(&ids[0], &ids[count])});
    return hub;
}

std::vector<CameraFormat> CameraHub::formats() const {
    int count = 0;
    const auto specs = owned_list(SDL_GetCameraSupportedFormats(found->id, &count));
    std::vector<CameraFormat> formats;
    for (int i = 0; i < count; ++i)
        if (const auto format = format_of(*specs[i])) formats.push_back(*format);
    return formats;
}

base::Result<CameraStream> CameraHub::open(std::optional<CameraFormat> format) const {
    SDL_CameraSpec spec = spec_of(format);
    SDL_Camera* const camera = SDL_OpenCamera(found->id, &spec);
    if (!camera) return sdl_error();

    CameraStream stream;
    // The device takes over the camera before anything else can fail, so the early returns below
    // close it.
    stream.device = std::make_shared<CameraStream::Device>(camera, found->id);
    // Overwrites the wish with what the camera really gives, since SDL may choose another format
    // than the one asked for.
    if (!SDL_GetCameraFormat(camera, &spec)) return sdl_error();
    const auto given = format_of(spec);
    if (!given) return base::fail("it gives frames in {}", SDL_GetPixelFormatName(spec.format));
    stream.device->format = *given;
    return stream;
}

} // namespace platform
