/*
 * Turns what the guest's framebuffer settings point at into upright RGBA8 pictures, either from
 * guest memory or from the surface in which the renderer holds the same picture.
 * `shown_framebuffer` first settles address, format, stride and width, and the renderer paths then
 * go through `framebuffer_info` to find the surface. `present_screen_image` tries an image that
 * stays on the GPU, then a picture handed back by the renderer, and last the conversion in
 * software. The second of these keeps the last location of each view in
 * `system.screens.remembered`, so its result depends on the request before.
 */
#include "core/screens.h"

#include <algorithm>
#include <utility>

#include "core/gpu_view.h"
#include "core/system.h"
#include "gpu/renderer.h"

namespace core {

namespace {

constexpr u32 rgba_size = 4;
/// What the top screen shows, by two bits of its framebuffer's format.
enum Mode : u32 { wide = 0, two_eyes = 1 };
// The slots of `remembered` before this one are indexed by `Screen`, 0 for the top and 1 for the
// bottom.
constexpr size_t right_eye_view = 2;
constexpr u64 address_space_size = u64{1} << 32;

/// A framebuffer has a column of 240 pixels for each x, from the bottom row up. The columns are `stride`
/// bytes apart.
struct Framebuffer {
    u32 address = 0;
    gpu::ColorFormat format = gpu::ColorFormat::Rgba8;
    u32 stride = 0;
    u32 width = 0;

    /// Twice as wide as the screen shows it.
    bool is_wide() const { return width > gpu::top_screen_width; }
    u32 column_size() const { return gpu::screen_height * bytes_per_pixel(format); }
    u64 size() const { return u64{stride} * width; }
};

// The two bits can also hold 2 or 3, which have no name here. Such a value equals neither mode, so
// the picture keeps its plain width and has one eye.
Mode top_screen_mode(const System& system) {
    return static_cast<Mode>(bits(system.gpu.screens[static_cast<size_t>(Screen::top)].format, 5, 2));
}

std::optional<Framebuffer> shown_framebuffer(const System& system, Screen screen, Eye eye) {
    const gpu::ScreenFramebuffer& setting = system.gpu.screens[static_cast<size_t>(screen)];
    const u32 address = eye == Eye::left ? setting.shown_left() : setting.shown_right();
    if (address == 0 || system.screens.force_black) return std::nullopt;
    Framebuffer buffer{memory::to_virtual_address(address, system.kernel.linear_base),
                       gpu::color_format_from_code(setting.format), setting.stride, screen_width(screen)};
    if (screen == Screen::top && top_screen_mode(system) == wide) buffer.width *= 2;
    // With a stride of 0 the columns lie back to back: 240 pixels of 2 bytes make it 480.
    if (buffer.stride == 0) buffer.stride = buffer.column_size();
    return buffer;
}

/// Works on a band of columns at a time. That writes whole cache lines, and needs no more memory for a large
/// stride.
template <gpu::ColorFormat format>
void turn_upright(memory::Memory& memory, const Framebuffer& buffer, u8* pixels) {
    constexpr u32 pixel_size = bytes_per_pixel(format);
    constexpr u32 band_width = 16;
    // The loop stores whole bands, so with a width that is no multiple of 16 the last band would
    // run past the end of its row. A doubled width passes as well.
    static_assert(gpu::top_screen_width % band_width == 0 && gpu::bottom_screen_width % band_width == 0);
    // Guest addresses have 32 bits. Of a buffer at 0xFFFFF000 at most 0x1000 bytes are readable,
    // and the rest becomes zero pixels instead of wrapping round to address 0.
    const u64 readable = std::min(buffer.size(), address_space_size - buffer.address);

    std::array<u8, gpu::screen_height * pixel_size> column;
    std::array<std::array<u32, band_width>, gpu::screen_height> band;
    for (u32 left = 0; left < buffer.width; left += band_width) {
        for (u32 x = 0; x < band_width; ++x) {
            // Limiting the offset keeps the subtraction below from going under zero. A column
            // wholly past the end gets a count of 0.
            const u64 offset = std::min(u64{left + x} * buffer.stride, readable);
            const size_t count = std::min<u64>(gpu::screen_height, (readable - offset) / pixel_size);
            memory.read_bytes(static_cast<u32>(buffer.address + offset), {column.data(), count * pixel_size});
            for (u32 row = 0; row < gpu::screen_height; ++row) {
                // Memory starts with the bottom row, so row 0 lands in band row 239. Missing
                // pixels must be written as 0, because `column` may still hold bytes of an earlier
                // column.
                band[gpu::screen_height - 1 - row][x] =
                    row < count ? decode_pixel(format, &column[row * pixel_size]) : 0;
            }
        }
        for (u32 y = 0; y < gpu::screen_height; ++y)
            base::store(pixels + (y * buffer.width + left) * rgba_size, band[y]);
    }
}

/// Indexed by `ColorFormat`.
constexpr std::array converters = {
    turn_upright<gpu::ColorFormat::Rgba8>, turn_upright<gpu::ColorFormat::Rgb8>,
    turn_upright<gpu::ColorFormat::Rgb565>, turn_upright<gpu::ColorFormat::Rgb5A1>,
    turn_upright<gpu::ColorFormat::Rgba4>};

/// Two neighbouring columns become their average.
std::vector<u8> half_as_wide(std::span<const u8> pixels) {
    std::vector<u8> result(pixels.size() / 2);
    for (size_t at = 0; at < result.size(); at += rgba_size) {
        // For the bytes 5 and 8 the sum below is 0 + (13 >> 1) = 6, so halves are rounded down.
        // The mask drops the bit that the shift brings in from the byte above.
        const auto [left, right] = base::load<std::array<u32, 2>>(&pixels[2 * at]);
        // The average of all four bytes at once: the bits that both pixels have, and half of those that only
        // one has.
        base::store(&result[at], (left & right) + ((left ^ right) >> 1 & 0x7F7F7F7F));
    }
    return result;
}

/// Every pixel becomes a square.
std::vector<u8> enlarged(std::vector<u8> pixels, u32 width, u32 scale) {
    if (scale == 1) return pixels;
    const size_t row_size = size_t{width} * scale * rgba_size;
    std::vector<u8> result(row_size * gpu::screen_height * scale);
    for (size_t y = 0; y < gpu::screen_height; ++y) {
        u8* const row = &result[y * scale * row_size];
        // Only the first of each `scale` rows is built pixel by pixel; the loop after this one
        // copies it. At scale 2, x = 6 and x = 7 both take source pixel 3.
        for (u32 x = 0; x < width * scale; ++x) {
            std::copy_n(&pixels[(y * width + x / scale) * rgba_size], rgba_size, row + x * rgba_size);
        }
        for (u32 copy = 1; copy < scale; ++copy) std::copy_n(row, row_size, row + copy * row_size);
    }
    return result;
}

u32 scale_of(const gpu::Gpu& gpu) {
    return gpu.renderer ? gpu.renderer->scale() : 1;
}

// The size comes from the screen and the scale, not from the content. Whatever is passed in must
// already have that size, which is why software pixels go through `enlarged` first.
template <class Content> gpu::ScreenImage image_of(const gpu::Gpu& gpu, Screen screen, Content content) {
    return {std::move(content), screen_width(screen) * scale_of(gpu), gpu::screen_height * scale_of(gpu)};
}

/// The picture located one request earlier has arrived by now; the newest may still be on its way.
gpu::CpuPicture picture_from_renderer(System& system, Screen screen, Eye eye) {
    const auto location = framebuffer_info(system, screen, eye);
    const size_t view = eye == Eye::right ? right_eye_view : static_cast<size_t>(screen);
    // The slot is replaced before the test below, so a request without a location empties it, and
    // a later one cannot bring back an outdated picture.
    const auto earlier = std::exchange(system.screens.remembered[view], location);
    if (!location) return {};
    // A location implies a renderer, since `framebuffer_info` gives none without one.
    const gpu::CpuPicture picture = earlier ? system.gpu.renderer->show_screen(*earlier) : gpu::CpuPicture{};
    return picture.rgba ? picture : system.gpu.renderer->show_screen(*location);
}

std::optional<gpu::ScreenImage> image_on_gpu(System& system, Screen screen, Eye eye) {
    gpu::Gpu& gpu = system.gpu;
    if (!gpu.renderer || !gpu.renderer->shown_from_gpu()) return std::nullopt;
    const auto location = framebuffer_info(system, screen, eye);
    if (!location) return std::nullopt;

    // The in-between picture can be missing even when it is wanted; the plain one then takes its
    // place.
    auto image = system.pacing.show_inbetween ? hardware_inbetween_screen(gpu, *location) : std::nullopt;
    if (!image) image = hardware_screen(gpu, *location);
    if (!image) return std::nullopt;
    return image_of(gpu, screen, *image);
}

} // namespace

std::optional<gpu::ScreenLocation> framebuffer_info(System& system, Screen screen, Eye eye) {
    const auto buffer = shown_framebuffer(system, screen, eye);
    if (!buffer || !system.gpu.renderer) return std::nullopt;
    const u32 pixel_size = bytes_per_pixel(buffer->format);
    // A surface is described in whole pixels: at 3 bytes each, a stride of 720 makes 240, while
    // 721 fits none. The limit on the size also bounds the copy below. A wide picture is left to
    // the software path, which halves it.
    const bool could_be_a_surface =
        buffer->stride % pixel_size == 0 && buffer->stride >= buffer->column_size() &&
        buffer->size() <= system.memory.physical.fcram.size() && !buffer->is_wide();
    if (!could_be_a_surface) return std::nullopt;

    // Declared outside the branch because `bytes` may point into it until the renderer has
    // finished its search.
    std::vector<u8> copy;
    auto bytes = direct_view(gpu_view(system), {buffer->address, buffer->size()});
    if (!bytes) {
        copy.resize(buffer->size());
        system.memory.read_bytes(buffer->address, copy);
        bytes = copy;
    }
    // A column in memory is a row of the surface, so the screen's height stands where a width
    // would, and the stride is counted in pixels.
    return system.gpu.renderer->find_screen_surface({buffer->address, gpu::screen_height, buffer->width,
                                                     buffer->stride / pixel_size, buffer->format, *bytes});
}

std::vector<u8> software_screen_pixels(System& system, Screen screen, Eye eye) {
    const auto buffer = shown_framebuffer(system, screen, eye);
    if (!buffer) return std::vector<u8>(screen_width(screen) * gpu::screen_height * rgba_size);
    gpu::GpuMemoryView view = gpu_view(system);
    // This has to come before the conversion, which reads guest memory and nothing else.
    write_back_region(system.gpu, view, buffer->address, buffer->size());
    std::vector<u8> pixels(buffer->width * gpu::screen_height * rgba_size);
    converters[static_cast<size_t>(buffer->format)](system.memory, *buffer, pixels.data());
    if (buffer->is_wide()) return half_as_wide(pixels);
    return pixels;
}

gpu::ScreenImage screen_image(System& system, Screen screen, Eye eye) {
    gpu::CpuPicture picture = picture_from_renderer(system, screen, eye);
    if (!picture.rgba) {
        picture.rgba = std::make_shared<const std::vector<u8>>(enlarged(
            software_screen_pixels(system, screen, eye), screen_width(screen), scale_of(system.gpu)));
    }
    return image_of(system.gpu, screen, std::move(picture));
}

bool shows_two_eyes(const System& system) {
    const gpu::ScreenFramebuffer& top = system.gpu.screens[static_cast<size_t>(Screen::top)];
    return top_screen_mode(system) == two_eyes && top.shown_right() != 0;
}

gpu::ScreenImage present_screen_image(System& system, Screen screen, Eye eye) {
    const auto image = image_on_gpu(system, screen, eye);
    return image ? *image : screen_image(system, screen, eye);
}

std::optional<gpu::ScreenImage> right_eye_image(System& system) {
    return shows_two_eyes(system) ? image_on_gpu(system, Screen::top, Eye::right) : std::nullopt;
}

// Unlike `screen_image`, this neither reads nor changes `remembered`, and it gives nothing where
// the other would fall back to software.
std::optional<gpu::ScreenImage> hw_screen_image(System& system, Screen screen, bool inbetween) {
    const auto location = framebuffer_info(system, screen, Eye::left);
    if (!location) return std::nullopt;
    gpu::CpuPicture picture = system.gpu.renderer->read_back_screen(*location, inbetween);
    if (!picture.rgba) return std::nullopt;
    return image_of(system.gpu, screen, std::move(picture));
}

} // namespace core
