#include "core/test_pattern.h"

#include "core/kernel/page_pool.h"
#include "core/screens.h"
#include "gpu/screens.h"

#include "core/system.h"

namespace core {

namespace {

/// As a framebuffer holds it: alpha, blue, green, red.
using Pixel = std::array<u8, 4>;

constexpr u32 normal_mode = 2 << 5; ///< one picture, as wide as the screen

constexpr Pixel red = {0xFF, 0x28, 0x28, 0xDC};
constexpr Pixel blue = {0xFF, 0xDC, 0x5A, 0x28};

void fill_test_pattern(System& system, Screen screen, Pixel color) {
    // A framebuffer lies on its side: each of its rows is one column of the screen.
    constexpr u32 stride = gpu::screen_height * sizeof(Pixel);
    std::vector<u8> frame(stride * screen_width(screen));
    for (size_t i = 0; i < frame.size(); ++i) frame[i] = color[i % color.size()];

    const u32 address =
        take_pages(system.memory, FcramRegion::application, frame.size(), PageSearch::upwards).value();
    system.memory.map_physical(system.kernel.linear_base + (address - memory::fcram_base), address,
                               frame.size(), memory::permission::read_write, memory::MemoryState::Shared);
    write_physical(system.memory, address, frame);
    set_framebuffer(system.gpu, static_cast<u32>(screen), 0, address, address, stride,
                    normal_mode | static_cast<u32>(gpu::ColorFormat::Rgba8));
}

} // namespace

OwnedSystem boot_test_pattern(BootConfig config) {
    OwnedSystem system(new System(std::move(config)));
    fill_test_pattern(*system, Screen::top, red);
    fill_test_pattern(*system, Screen::bottom, blue);
    return system;
}

} // namespace core
