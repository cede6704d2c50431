// A title that draws 30 pictures a second, with pictures in between.
#include <doctest/doctest.h>

#include "core/hardware_renderer.h"
#include "display/hardware/renderer.h"
#include "frontend/apply_settings.h"
#include "gpu/snapshot.h"
#include "support/playing.h"
#include "support/vulkan.h"

#include "core/system.h"

using namespace core;

namespace {

using Places = std::vector<u32>;

// Boots the title "glide" on a hardware renderer and reads the place of a moving square out of
// each picture shown. start() has to come first, since places() runs frames of the booted title.
// switch_to() can then change the setting while the title runs.
struct Gliding : ValidatedVulkan, Playing {
    void start(bool interpolated) {
        boot("glide");
        auto created = display::create_hardware_renderer({.device = open_device()});
        REQUIRE(created.ok());
        attach_renderer(system(), std::move(created->renderer));
        switch_to(interpolated);
        run_frames(8);
    }

    void switch_to(bool interpolated) {
        app.settings.frame_interpolation = interpolated;
        apply_settings(app);
    }

    /// The left edge of the square that crosses the row, which must be sharp and alone.
    static u32 square_in(const gpu::ScreenImage& screen, u32 y) {
        // A pixel takes four bytes, so row y begins at 4 * width * y. std::get throws when the
        // picture is not held in CPU memory.
        const u8* const row = &(*std::get<gpu::CpuPicture>(screen.content).rgba)[4 * screen.width * y];
        std::string seen;
        // The third byte of a pixel decides: 0 is background, 255 is the square, and a value
        // between them becomes '?', so a blurred edge shows up in the text.
        for (u32 x = 0; x < screen.width; ++x)
            seen += row[4 * x + 2] == 0 ? ' ' : row[4 * x + 2] == 255 ? '#' : '?';
        // Trimming takes away only the outer spaces. A gap, a second square or a '?' stays in the
        // text and makes it differ from 32 marks.
        CHECK(base::trim(seen) == std::string(32, '#'));
        // Without a '#', find() gives npos, which is cut to 4294967295 and matches no expected
        // place.
        return static_cast<u32>(seen.find('#'));
    }

    /// Where the next four frames show the moving square, starting from the leftmost.
    Places places() {
        Places seen;
        while (seen.size() < 4) {
            run_frames(1);
            const auto screen = hw_screen_image(system(), Screen::top, shows_inbetween(system()));
            REQUIRE(screen);
            // Row 150 crosses a square that stays at 120, whether the picture is a drawn one or
            // one in between.
            CHECK(square_in(*screen, 150) == 120);
            seen.push_back(square_in(*screen, 96));
        }
        // The first frame seen may be at any point of the cycle, so the smallest of the four
        // rotations stands for them all. {140, 120, 100, 120} becomes {100, 120, 140, 120}.
        Places first = seen;
        for (size_t turn = 1; turn < seen.size(); ++turn) {
            std::ranges::rotate(seen, seen.begin() + 1);
            first = std::min(first, seen);
        }
        return first;
    }

    // Set as long as the fixture lives, and thus before start() creates the renderer.
    ScopedVariable at_once{"MORVEK_WAIT_FOR_SHADERS", "1"};
};

// A picture stays for two frames when the square hops. Interpolation replaces every second one
// with the middle, (100 + 140) / 2 = 120.
const Places hopping{100, 100, 140, 140}, gliding{100, 120, 140, 120};

} // namespace

TEST_CASE_FIXTURE(Gliding, "a square that hops is shown half-way between, for as long as the setting is on") {
    for (const char* shading : {"MORVEK_GPU_SHADERS", "MORVEK_CPU_SHADERS"}) {
        const ScopedVariable chosen(shading, "1");
        start(false);
        CHECK(places() == hopping);
        switch_to(true);
        run_frames(6);
        CHECK(places() == gliding);
        CHECK(thread_stats(system()).find(" | in between ") != std::string::npos);

        // What was drawn before a state is loaded has nothing to do with what follows.
        reset_after_restore(system().gpu);
        // places() runs four frames itself, and these must not yet form the full gliding cycle
        // after the reset.
        CHECK(places() != gliding);
        run_frames(2);
        CHECK(places() == gliding);

        switch_to(false);
        CHECK_FALSE(system().gpu.renderer->inbetween_frame());
        CHECK(places() == hopping);
    }
    // Each of the two passes turns the setting on once and off once, so start(false) must not log
    // a change.
    CHECK(log.count("frame interpolation on") == 2);
    CHECK(log.count("frame interpolation off") == 2);
    CHECK_FALSE(log.has("the GPU could not"));
}

TEST_CASE_FIXTURE(Gliding, "the title cannot tell that its frames are interpolated") {
    const auto course = [&](bool interpolated) {
        start(interpolated);
        std::vector<std::tuple<u64, u64, std::vector<u8>>> frames;
        while (frames.size() < 4) {
            run_frames(1);
            frames.emplace_back(system().cpu.cycles, system().gpu.counters.vertices,
                                software_screen_pixels(system(), Screen::top));
        }
        // Makes sure that the two courses really differ, or the comparison below would prove
        // nothing.
        CHECK((system().pacing.inbetween_frames > 0) == interpolated);
        return frames;
    };
    // C++ does not fix which course runs first. That does no harm, as each boots the title anew.
    CHECK((course(true) == course(false)));
}
