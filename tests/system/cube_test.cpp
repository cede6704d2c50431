/*
 * Boots the same title in fresh consoles, runs each for a set number of frames and measures the
 * pictures and sound that come out. Colours are counted inside fixed rectangles instead of
 * compared with a stored picture, so small changes in drawing pass. For input, two runs differ
 * only in what the pad is given, and their final pictures are compared.
 */
#include <doctest/doctest.h>

#include "base/bytes.h"
#include "frontend/audio/queue.h"
#include "support/log_capture.h"
#include "support/pictures.h"
#include "support/sounds.h"
#include "support/titles.h"

using namespace gpu;
using namespace core;

namespace {

struct Rgb {
    int red, green, blue;
};

// Four bytes a pixel, row after row. `at` throws if the position leads past the picture.
Rgb pixel(const std::vector<u8>& rgba, Screen screen, u32 x, u32 y) {
    const u8* at = &rgba.at(4 * (y * screen_width(screen) + x));
    return {at[0], at[1], at[2]};
}

} // namespace

TEST_CASE("the sample title draws a turning cube, a frame for every vertical blank") {
    const LogCapture log(base::LogLevel::warn);
    const auto system = boot_title("cube");
    run_frames(*system, 6);
    const auto first = software_screen_pixels(*system, Screen::top);
    const u64 transfers = system->gpu.counters.transfers;
    run_frames(*system, 4);
    // Two transfers for each of the four frames, so a frame left out or drawn twice would change
    // the difference.
    CHECK(system->gpu.counters.transfers - transfers == 4 * 2);
    CHECK(log.messages().empty());

    const auto top = software_screen_pixels(*system, Screen::top);
    const auto bottom = software_screen_pixels(*system, Screen::bottom);
    keep_picture("cube_top", top, top_screen_width, screen_height);
    keep_picture("cube_bottom", bottom, bottom_screen_width, screen_height);
    CHECK(top != first);

    // The red face looks at the eye, with pale bands on it and the blue face above.
    u32 red = 0, pale = 0, blue = 0;
    for (u32 y = 0; y < 170; ++y) {
        for (u32 x = 140; x < 260; ++x) {
            const Rgb c = pixel(top, Screen::top, x, y);
            // Each comparison adds 0 or 1. The 100 lower rows of 120 columns hold 12,000 pixels,
            // so more than a quarter of them must be red.
            red += y >= 70 && c.red > 2 * c.blue;
            pale += c.red > 170 && c.green > 170 && c.blue > 150;
            blue += y < 70 && c.blue > 150 && c.blue > 2 * c.red;
        }
    }
    CHECK(red > 3000);
    CHECK(pale > 1000);
    CHECK(blue > 300);

    // Only upright and unmirrored does the tall stroke of the "k" stand here.
    CHECK(pixel(bottom, Screen::bottom, 246, 76).red == 255);
    CHECK(pixel(bottom, Screen::bottom, 73, 76).red < 40);
}

TEST_CASE("the sample title chimes softly, and every kind of input moves its cube") {
    const auto system = boot_title("cube");
    run_frames(*system, 24);
    const std::span sound = system->dsp.host_samples;
    keep_sound("cube", sound, frontend::console_sample_rate);
    CHECK(std::abs(strongest_frequency(sound, frontend::console_sample_rate) - 390) <= 4);
    CHECK(std::ranges::max(sound, {}, &StereoSample::left).left < 6000);

    const auto picture_after = [](PadInput input) {
        const auto played = boot_title("cube");
        run_frames(*played, 5);
        // The input comes after five frames and lasts for four, until the count is 9. The touch
        // moves by 9 after each of them, so it is dragged.
        for (played->hid.input = input; played->clocks.frame_count < 9; played->hid.input.touch_x += 9)
            run_frames(*played, 1);
        return software_screen_pixels(*played, Screen::top);
    };
    const auto untouched = picture_after({});
    const PadInput inputs[] = {{.buttons = button::a},
                               {.buttons = button::left},
                               {.circle_y = 1},
                               {.tilt_x = 0.5f},
                               {.touching = 1}};
    // A second run without input has to match the first, or the differences below would prove
    // nothing.
    CHECK(picture_after({}) == untouched);
    for (const PadInput& input : inputs) CHECK(picture_after(input) != untouched);
}
