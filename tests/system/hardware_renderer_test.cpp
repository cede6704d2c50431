// A title with its 3D drawn on the computer's GPU, from the boot to the loss of that GPU.
#include <doctest/doctest.h>

#include "core/hardware_renderer.h"
#include "core/loader/mods.h"
#include "display/hardware/renderer.h"
#include "frontend/boot/notices.h"
#include "support/fake_renderer.h"
#include "support/pictures.h"
#include "support/playing.h"
#include "support/titles.h"
#include "support/vulkan.h"

using namespace core;

namespace {

// `ValidatedVulkan` is the first base, so it is there before `Playing` and is destroyed after it.
struct OnGpu : ValidatedVulkan, Playing {
    OnGpu() { app.args.rasterizer = frontend::Rasterizer::hardware; }

    // No worker is then still compiling when the test ends.
    ScopedVariable at_once{"MORVEK_WAIT_FOR_SHADERS", "1"};
};

/// The share of the console's pixels that differ clearly from the middle of their square in `larger`.
f64 share_that_differs(const std::vector<u8>& plain, const gpu::ScreenImage& larger, u32 scale) {
    // `std::get` throws if the picture is not one in the computer's memory, so the renderer has to
    // hand its pixels back.
    const std::vector<u8>& pixels = *std::get<gpu::CpuPicture>(larger.content).rgba;
    const u32 width = larger.width / scale;
    u32 different = 0;
    for (u32 at = 0; at < plain.size() / 4; ++at) {
        // Pixel 401 of a screen 400 wide is in column 1 of row 1. At a scale of 3 its square
        // starts at 3, and the middle is at 4 in both directions.
        const u32 x = at % width * scale + scale / 2, y = at / width * scale + scale / 2;
        const auto differs = [&](u32 channel) {
            // A difference of up to 4 in a channel passes as rounding.
            return std::abs(plain[4 * at + channel] - pixels.at(4 * (y * larger.width + x) + channel)) > 4;
        };
        different += differs(0) || differs(1) || differs(2);
    }
    // `plain` is counted in bytes, of which a pixel has four.
    return 4.0 * different / static_cast<f64>(plain.size());
}

} // namespace

TEST_CASE_FIXTURE(OnGpu, "the sample title looks on the GPU as it does in software") {
    constexpr u32 frames = 6;
    // One run in software serves as the measure for both scales, after the same number of frames.
    const auto in_software = boot_title("cube");
    ::run_frames(*in_software, frames);

    for (const u32 scale : {1, 3}) {
        app.settings.resolution = scale;
        boot("cube");
        CHECK(log.has(fmt::format(" at {}x through Vulkan", scale)));
        ::run_frames(system(), frames);
        for (const Screen screen : {Screen::top, Screen::bottom}) {
            const gpu::ScreenImage image = hw_screen_image(system(), screen, false).value();
            keep_picture(fmt::format("cube_on_gpu_{}_{}x", screen == Screen::top ? "top" : "bottom", scale),
                         *std::get<gpu::CpuPicture>(image.content).rgba, image.width, image.height);
            // At a larger scale, textures are minified less.
            CHECK(share_that_differs(software_screen_pixels(*in_software, screen), image, scale) <
                  (scale == 1 ? 0.0015 : 0.05));
        }
    }
    CHECK_FALSE(app.ui.message);
    CHECK_FALSE(log.has("the GPU could not"));
}

TEST_CASE_FIXTURE(OnGpu, "the player is told once that the GPU was lost, and the title goes on") {
    boot("marks");
    FakeRenderer::install(system().gpu).is_lost = true;
    Playing::run_frames(1);
    // Takes the message away as well, so a second one would be seen after the next frames.
    CHECK(std::exchange(app.ui.message, std::nullopt) == frontend::lost_renderer_notice);
    Playing::run_frames(2);
    CHECK_FALSE(app.ui.message);
    // The frame in which the GPU was lost counts like the others, so none was skipped.
    CHECK(system().clocks.frame_count == 3);
}

TEST_CASE_FIXTURE(OnGpu, "a title that the GPU has no memory for is soon drawn in software") {
    boot("coins");
    const auto device = open_device();
    // The renderer is made while memory can still be had, and only then does every allocation
    // fail. That way the shortage comes in the middle of play and not at the boot.
    attach_renderer(system(), std::move(display::create_hardware_renderer({.device = device})->renderer));
    device->vk.vkAllocateMemory = [](auto...) { return VK_ERROR_OUT_OF_DEVICE_MEMORY; };
    Playing::run_frames(20);
    // Some frames without memory are put up with, in case the shortage passes. After forty the
    // renderer has been given up.
    CHECK_FALSE(lacks_renderer(system()));
    Playing::run_frames(20);
    CHECK(app.ui.message == frontend::lost_renderer_notice);

    const auto in_software = boot_title("coins");
    ::run_frames(*in_software, 40);
    // Both ran for forty frames. Whatever the failing renderer left out must be gone from the
    // picture by now.
    CHECK(software_screen_pixels(system(), Screen::top) == software_screen_pixels(*in_software, Screen::top));
}

TEST_CASE_FIXTURE(OnGpu, "a driver that runs on the processor is passed over without a word to the player") {
    // The fixture asks for the GPU on the command line. Without that, only the player's setting
    // does, and a driver that is no use can be passed over quietly.
    app.args.rasterizer.reset();
    app.settings.hardware_rasterizer = true;
    boot("marks");
    Playing::run_frames(1);
    CHECK_FALSE(system().gpu.renderer);
    CHECK_FALSE(app.ui.message);
    CHECK(log.has(" runs on the processor, where drawing in software is faster"));
}

TEST_CASE_FIXTURE(Playing, "what needs the GPU is named when the 3D is drawn in software") {
    app.data_dir = folder.path;
    app.settings.texture_packs = app.settings.frame_interpolation = true;
    boot("marks");
    CHECK(log.has("frame interpolation takes the 3D drawn on the GPU and shown with Vulkan, it is off"));
    // There is no folder with textures yet, so the setting alone is not worth a line in the log.
    CHECK_FALSE(log.has("the texture pack in"));

    // One folder inside the title's textures is enough to count as a pack.
    std::filesystem::create_directories(mod_textures_dir(folder.path, system().kernel.program_id) / "walls");
    boot("marks");
    CHECK(log.has("textures needs the 3D drawn on the GPU, it is left out"));
}
