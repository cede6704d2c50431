// Titles that do what others do between their first and their last frame.
#include <doctest/doctest.h>

#include "core/console.h"
#include "core/screens.h"
#include "support/sandbox.h"
#include "support/sounds.h"
#include "support/titles.h"

using namespace core;

TEST_CASE("a title with all memory taken draws and sounds after each visit and reopening, and restarts") {
    // What a scene must show and sound like: the colour in the middle of the top screen, and how
    // many periods of its tone fit into 9600 samples.
    struct Scene {
        std::array<u8, 3> color;
        f64 periods;
    };
    const TempFolder folder;
    const auto system = boot_title("lifetime", {.data_dir = folder.path});
    std::string expected = "took 63 MiB, 0 bytes are left\n";
    for (u32 number = 0;
         const auto& [color, periods] : {Scene{{255, 0, 0}, 100}, Scene{{0, 255, 0}, 150},
                                         Scene{{0, 0, 255}, 200}, Scene{{255, 255, 255}, 250}}) {
        expected += fmt::format("scene {}\n", ++number);
        // Takes away the sound made so far, so that the frequency below is measured on this scene.
        take_samples(*system);
        // Stops as soon as the scene's line is printed, after 60 frames at most. The whole text
        // since boot is compared, so an unexpected line fails too.
        for (u32 frame = 0; frame < 60 && printed_text(*system) != expected; ++frame) run_frame(*system);
        REQUIRE(printed_text(*system) == expected);

        const auto pixels = software_screen_pixels(*system, Screen::top);
        CHECK(std::equal(color.begin(), color.end(), &pixels[pixels.size() / 2]));
        const f64 hertz = strongest_frequency(take_samples(*system), dsp_sample_rate);
        // 150 periods in 9600 samples make one period 64 samples long, which is a tone of
        // dsp_sample_rate / 64.
        CHECK(hertz == doctest::Approx(periods * dsp_sample_rate / 9600).epsilon(0.01));
    }
    CHECK(run_frames(*system, 5) == StepOutcome::exited);
    CHECK(printed_text(*system) == expected);
    CHECK(wants_restart(*system));
    CHECK(system->ipc.unhandled_commands.empty());
    CHECK(system->memory.unmapped_accesses.total == 0);

    // Boots again with the same data folder, which is what the first run hands on. The text must
    // be the same, but no restart is wanted now.
    const auto second_life = boot_title("lifetime", {.data_dir = folder.path});
    // Leaves room for four scenes of up to 60 frames each.
    CHECK(run_frames(*second_life, 300) == StepOutcome::exited);
    CHECK(printed_text(*second_life) == expected);
    CHECK_FALSE(wants_restart(*second_life));
}

TEST_CASE("a title for the new model has the memory that it asks for") {
    const auto system = boot_title("roomy");
    CHECK(run_frames(*system, 5) == StepOutcome::exited);
    CHECK(printed_text(*system) == "model 2\n100 MiB of heap\n");
}
