// What the emulation thread pays to keep a screen-sized surface in step with guest memory, beside a plain
// copy of as many bytes.
#include <algorithm>
#include <random>

#include <fmt/format.h>

#include "../timing.h"
#include "display/hardware/surfaces/surface_pixels.h"

using namespace display;

namespace {

constexpr u32 width = 240, height = 400;

// The surface has no guest memory behind it, only three buffers: guest holds the surface as the
// console lays it out, image holds the decoded planes, and copied is the target of the reference
// copy.
void measure(std::string_view name, SurfaceFormat format, bool tiled) {
    const PixelPlanes planes{{0, width, height, format, tiled}, {0, height}};
    std::vector<u8> guest(planes.layout.bytes().size()), image(planes.size()), copied(image.size());
    std::ranges::generate(guest, std::mt19937());
    Shadow shadow;
    // The shadow takes the same bytes that guest holds, so the comparison below meets no
    // difference.
    shadow.store(0, guest, guest.size(), format.bytes_per_pixel);

    // The reference copies planes.size() bytes, the size of the decoded image.
    const f64 copy = microseconds_of([&] { std::ranges::copy(image, copied.begin()); });
    const auto cost = [&](auto work) {
        const f64 spent = microseconds_of(work);
        return fmt::format("{:4.0f} us ({:4.1f} copies)", spent, spent / copy);
    };
    // Comparing comes before the write-back, which changes guest. Storing the answer in copied
    // gives the comparison a visible effect.
    const std::string compare = cost([&] { copied[0] = shadow.holds(0, guest); });
    const std::string upload = cost([&] { decode_rows(planes, guest, image); });
    const std::string write_back = cost([&] { encode_rows({planes, image}, guest); });
    fmt::print("{:<14} compare {}, upload {}, write-back {}\n", name, compare, upload, write_back);
}

} // namespace

int main() {
    using gpu::ColorFormat;
    measure("Rgba8 tiled", SurfaceFormat::of_color(ColorFormat::Rgba8), true);
    measure("Rgb565 tiled", SurfaceFormat::of_color(ColorFormat::Rgb565), true);
    measure("Rgb8 linear", SurfaceFormat::of_color(ColorFormat::Rgb8), false);
    measure("depth, stencil", SurfaceFormat::of_depth(4), true);
}
