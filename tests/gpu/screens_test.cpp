/*
 * Checks that register writes and set_framebuffer lead to the same state: the register words,
 * which can be read back, and the screens that mirror them. Offsets outside the registers and a
 * screen with the number 2 change nothing. The last case asks for screens through a fake renderer,
 * where a missing or failing one gives an empty result, and a failure is logged as well.
 */
#include <doctest/doctest.h>

#include "support/fake_renderer.h"
#include "support/log_capture.h"

using namespace gpu;

TEST_CASE("the LCD registers are mirrored into the screens") {
    Gpu gpu;
    const LogCapture log(base::LogLevel::trace);
    // The offset is rounded down to its word, 0x400468, and so sets the first buffer's address;
    // 0x400494 sets the second's.
    write_io_register(gpu, 0x400469, 0x18000000);
    write_io_register(gpu, 0x400494, 0x18100000);
    CHECK(gpu.screens[0].shown_left() == 0x18000000);
    write_io_register(gpu, 0x400478, 3);
    // The screen keeps just the lowest bit of the 3, the register all of it.
    CHECK(gpu.screens[0].select == 1);
    CHECK(read_io_register(gpu, 0x400478) == 3);
    CHECK(gpu.screens[0].shown_left() == 0x18100000);
    CHECK(log.has("GPU reg 0x1EF00494 = 0x18100000"));

    const auto before = gpu.io_registers;
    for (const u32 offset : {0x3FFFFCu, 0x404000u, 0u, ~0u}) {
        write_io_register(gpu, offset, 1);
        CHECK(read_io_register(gpu, offset) == 0);
    }
    set_framebuffer(gpu, 2, 0, 1, 1, 1, 1);
    CHECK(gpu.io_registers == before);
    write_io_register(gpu, 0x400010, 1);
    CHECK(log.messages().size() == 3);
}

TEST_CASE("setting one framebuffer leaves the other buffer's addresses") {
    Gpu gpu;
    set_framebuffer(gpu, 1, 0, 10, 20, 720, 1);
    set_framebuffer(gpu, 1, 1, 30, 40, 480, 0x42);
    // Both buffers share one stride and one format, so 480 and 0x42 replace those of the first
    // call. The last word, 1, selects the buffer that was set last.
    const std::pair<u32, u32> words[] = {{0x568, 10},  {0x56C, 20},   {0x594, 30}, {0x598, 40},
                                         {0x590, 480}, {0x570, 0x42}, {0x578, 1}};
    for (const auto& [offset, value] : words) CHECK(read_io_register(gpu, first_io_offset + offset) == value);
    CHECK(std::bit_cast<std::array<u32, 7>>(gpu.screens[1]) ==
          std::array<u32, 7>{10, 20, 30, 40, 480, 0x42, 1});
    CHECK(gpu.screens[0].stride == 0);
}

TEST_CASE("a renderer that cannot show a screen is logged and gives nothing") {
    Gpu gpu;
    const ScreenLocation location{.key = 7};
    CHECK(!hardware_screen(gpu, location));
    FakeRenderer& renderer = FakeRenderer::install(gpu);
    CHECK(hardware_screen(gpu, location).value().view == 7);

    const LogCapture log;
    renderer.failing = true;
    CHECK(!hardware_screen(gpu, location));
    CHECK(!hardware_inbetween_screen(gpu, location));
    CHECK(renderer.calls.back() == "screen in between");
    CHECK(log.messages() ==
          std::vector<std::string>{"the GPU could not show a screen, out of order",
                                   "the GPU could not show a picture in between, out of order"});
}
