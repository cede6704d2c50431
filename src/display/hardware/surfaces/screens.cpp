/*
 * Finds the linear surface behind a framebuffer and hands its picture to the presenter, as an
 * image view or as pixels. download_surface records the turned copy and, unless the image is shown
 * from the GPU, a readback of it. find_screen_surface then returns a location whose key is the
 * serial of that batch. The later calls compare this key with the stored submission, so they give
 * no picture once a later batch has replaced the one that was located.
 */
#include "display/hardware/surfaces/screens.h"

namespace display {

namespace {

/// The screen's part of an upright image, in that image's pixels. A stride wider than the screen adds rows
/// above it.
struct ReadbackWindow {
    u32 x = 0, y = 0, width = 0, height = 0;
};

// Rows become columns, so x comes from the first row and y from the surplus of the stride. With
// first row 0, 272 rows, stride 512, screen width 480 and scale 2 this gives x 0, y 64, width 544
// and height 960.
ReadbackWindow window_of(const gpu::ScreenLocation& location, u32 scale) {
    return {location.first_row * scale, (location.surface_width - location.screen_width) * scale,
            location.row_count * scale, location.screen_width * scale};
}

gpu::CpuPicture readback_rows(std::span<const u8> upright, u32 upright_width, ReadbackWindow window) {
    auto pixels = std::make_shared<std::vector<u8>>();
    pixels->reserve(u64{4} * window.width * window.height);
    for (u64 y = window.y; y < window.y + window.height; ++y) {
        const auto row = upright.subspan(4 * (y * upright_width + window.x), 4 * window.width);
        pixels->insert(pixels->end(), row.begin(), row.end());
    }
    return {std::move(pixels)};
}

} // namespace

base::Result<void> Screens::copy_to_upright_image(const Picture& picture, UprightImage& upright) {
    if (!upright.image) {
        const ImageShape& shape = picture.image.shape;
        // Height and width change places because guest rows become columns. The image is made once
        // and then reused for the surface.
        auto image = submissions.create_image(
            {shape.height, shape.width,
             VK_IMAGE_USAGE_STORAGE_BIT | VK_IMAGE_USAGE_SAMPLED_BIT | VK_IMAGE_USAGE_TRANSFER_SRC_BIT});
        TRY(image);
        upright.image = std::move(*image);
    }
    TRY(utilities.turn_upright(picture.image, upright.image));
    // The version shows whether the picture is still current, and the serial becomes the key of
    // its location.
    upright.version = picture.version;
    upright.submission = submissions.serial();
    return {};
}

base::Result<void> Screens::start_readback(const UprightImage& upright, Readback& readback) {
    const ImageShape& shape = upright.image.shape;
    // Room comes first, since growing the buffer replaces the whole record, and with it the
    // version and submission that are set below.
    TRY(make_room_for_readback(submissions, readback, u64{4} * shape.width * shape.height));
    const auto commands = submissions.record(Work::capture);
    TRY(commands);
    const VkBufferImageCopy whole{.imageSubresource = {VK_IMAGE_ASPECT_COLOR_BIT, 0, 0, 1},
                                  .imageExtent = {shape.width, shape.height, 1}};
    device.vk.vkCmdCopyImageToBuffer(*commands, *upright.image.image, VK_IMAGE_LAYOUT_GENERAL,
                                     *readback.buffer.buffer, 1, &whole);
    submissions.publish_to_host();
    readback.version = upright.version;
    readback.submission = submissions.serial();
    return {};
}

base::Result<void> Screens::download_surface(Surface& surface, bool inbetween) {
    TRY(copy_to_upright_image(surface.main, surface.upright));
    if (inbetween) TRY(copy_to_upright_image(surface.inbetween, surface.upright_inbetween));
    if (settings.shown_from_gpu) return {};

    // The older slot takes the new copy, so the previous picture can still be collected while this
    // one is under way.
    auto& [newest, older] = surface.screen_readbacks;
    std::swap(newest, older);
    // Zero marks the slot as empty, so show_screen skips it if the new copy cannot be recorded.
    newest.copy.version = 0;
    newest.picture = {};
    return start_readback(surface.upright, newest.copy);
}

std::optional<gpu::ScreenLocation> Screens::find_screen_surface(const gpu::FramebufferBytes& framebuffer) {
    if (submissions.lost() || framebuffer.stride_pixels < framebuffer.screen_width) return std::nullopt;
    for (const auto& surface : store) {
        const SurfaceLayout& layout = surface->layout;
        if (layout.tiled || layout.format.color != framebuffer.format ||
            layout.width != framebuffer.stride_pixels)
            continue;
        const auto first = layout.row_at(framebuffer.address);
        // The picture may start inside a larger surface, but all its rows must fit.
        if (!first || *first + framebuffer.row_count > layout.height) continue;

        const GuestBytes bytes = layout.bytes({*first, *first + framebuffer.row_count});
        // The upright image must come from the latest main picture, with no hole in the range and
        // no owner reported by coherence. If the surface has no rows left to write back, the
        // shadow must also equal the framebuffer's bytes, which catches changes made in guest
        // memory since.
        const bool current = surface->upright.image && surface->upright.version == surface->main.version &&
                             !surface->hole.overlaps(bytes) && !coherence.is_owned(bytes, surface.get()) &&
                             (!surface->written.empty() ||
                              surface->shadow.holds(bytes.first - layout.address, framebuffer.bytes));
        if (!current) continue;
        store.touch(*surface);
        return gpu::ScreenLocation{
            layout.width,          layout.height,  surface->upright.submission, *first,
            framebuffer.row_count, layout.address, framebuffer.screen_width,    framebuffer.format};
    }
    return std::nullopt;
}

Surface* Screens::surface_at(const gpu::ScreenLocation& location) {
    return store.find({location.surface_address, location.surface_width, location.surface_height,
                       SurfaceFormat::of_color(location.format), false});
}

/// Null once the image holds another picture than the one that was located.
const UprightImage* Screens::upright_at(const gpu::ScreenLocation& location, bool inbetween) {
    const Surface* surface = surface_at(location);
    if (!surface) return nullptr;
    const UprightImage& upright = inbetween ? surface->upright_inbetween : surface->upright;
    return upright.image && upright.submission == location.key ? &upright : nullptr;
}

base::Result<std::optional<gpu::RendererImage>> Screens::flush_for_screen(const gpu::ScreenLocation& location,
                                                                          bool inbetween) {
    const UprightImage* upright = settings.shown_from_gpu ? upright_at(location, inbetween) : nullptr;
    if (!upright) return std::nullopt;
    // The upright copy is still in the open batch, which has to be submitted before the presenter
    // can sample the image.
    if (location.key == submissions.serial()) TRY(submissions.submit_commands());

    const auto across = [&](f64 x) { return static_cast<f32>(x / upright->image.shape.width); };
    const auto down = [&](f64 y) { return static_cast<f32>(y / upright->image.shape.height); };
    const auto [x, y, width, height] = window_of(location, settings.scale);
    // The area is in texture coordinates from 0 to 1. The bounds lie half a pixel inside it, so
    // filtering at the edge does not mix in pixels from outside: for x 0 and width 544 they run
    // from 0.5 to 543.5 before the division.
    return gpu::RendererImage{
        .area = {across(x), down(y), across(width), down(height)},
        .bounds = {across(x + 0.5), down(y + 0.5), across(x + width - 0.5), down(y + height - 0.5)},
        .view = reinterpret_cast<u64>(*upright->image.view)};
}

base::Result<gpu::CpuPicture> Screens::collect_screen_readback(const Readback& readback,
                                                               const gpu::ScreenLocation& location) {
    const auto bytes = await_readback(device, submissions, readback);
    TRY(bytes);
    // The surface's height is the width of the upright image.
    return readback_rows(*bytes, location.surface_height * settings.scale,
                         window_of(location, settings.scale));
}

base::Result<gpu::CpuPicture> Screens::show_screen(const gpu::ScreenLocation& location) {
    Surface* surface = surface_at(location);
    if (!surface) return gpu::CpuPicture{};
    for (ScreenReadback& readback : surface->screen_readbacks) {
        if (readback.copy.version == 0 || readback.copy.submission != location.key) continue;
        // Waits and copies once per location; asking again for the same one returns the cached
        // picture.
        if (!readback.picture.rgba || readback.shown != location) {
            const auto picture = collect_screen_readback(readback.copy, location);
            TRY(picture);
            readback.picture = *picture;
            readback.shown = location;
        }
        return readback.picture;
    }
    return gpu::CpuPicture{};
}

base::Result<gpu::CpuPicture> Screens::read_back_screen(const gpu::ScreenLocation& location, bool inbetween) {
    // download_surface makes no readback of the in-between picture, so that one is always copied
    // on demand below.
    if (!settings.shown_from_gpu && !inbetween) return show_screen(location);
    const UprightImage* upright = upright_at(location, inbetween);
    if (!upright) return gpu::CpuPicture{};
    // Each call overwrites `capture`, so its pixels are collected before returning.
    TRY(start_readback(*upright, capture));
    return collect_screen_readback(capture, location);
}

} // namespace display
