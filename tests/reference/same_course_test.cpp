// A title cannot tell whether it was recompiled: whatever the player does, it takes the same course to the
// cycle.
#include <doctest/doctest.h>

#include <random>

#include "core/console.h"
#include "support/native_title.h"
#include "support/states.h"

using namespace core;

namespace {

PadInput random_input(std::mt19937& random) {
    constexpr u32 start = 1 << 3; // this button ends many titles
    // Seventeen values from -1 to 1 in steps of an eighth: a remainder of 0 gives -1, 8 gives 0
    // and 16 gives 1.
    const auto stick = [&] { return static_cast<f32>(random() % 17) / 8 - 1; };
    const auto held = static_cast<u32>(random());
    // Two draws are combined with AND, so a button is down about a quarter of the time. The mask
    // keeps the low twelve bits, less start.
    return {.buttons = held & static_cast<u32>(random()) & 0xFFF & ~start,
            .circle_x = stick(),
            .circle_y = stick(),
            .touching = static_cast<u16>(random() % 2),
            .touch_x = static_cast<u16>(random() % 320),
            .touch_y = static_cast<u16>(random() % 240)};
}

} // namespace

TEST_CASE("each title does the same at the same cycles, recompiled and interpreted, under random keys") {
    constexpr u32 frames = 90;
    for (const char* name :
         {"aac",      "band",    "coins",    "compute",  "converter", "cube",     "errands", "files",
          "glide",    "hello",   "ledger",   "lifetime", "marks",     "memory",   "modules", "paperwork",
          "photo",    "polling", "recorder", "roomy",    "score",     "services", "spin",    "stream",
          "swatches", "threads", "tone",     "variety",  "workloads"}) {
        INFO(std::string(name));
        const NativeTitle title(name);
        // Separate folders, so that neither console sees files that the other wrote.
        const TempFolder data, other_data;
        const auto native = title.boot({.data_dir = data.path}),
                   interpreted = boot_title(name, {.data_dir = other_data.path});
        // Seeded by default, so a title gets the same keys in every run of the test.
        std::mt19937 random;
        for (u32 frame = 0; frame < frames; ++frame) {
            const PadInput input = random_input(random);
            for (System* system : {native.get(), interpreted.get()}) {
                set_input(*system, input);
                run_frame(*system);
            }
            // Checked after each frame, so that a failure stops at the first frame where the two
            // part; memory is compared once, after the last.
            REQUIRE(native->cpu.cycles == interpreted->cpu.cycles);
            REQUIRE((take_samples(*native) == take_samples(*interpreted)));
        }
        CHECK(memory_digest(*native) == memory_digest(*interpreted));
    }
}

TEST_CASE("a title that waits in loops goes on alike from the other's state, recompiled and interpreted") {
    for (const char* name : {"polling", "spin", "threads"}) {
        INFO(std::string(name));
        const NativeTitle title(name);
        const auto native = title.boot(), interpreted = boot_title(name);
        System *ahead = native.get(), *behind = interpreted.get();
        // The one ahead runs a frame, its state replaces that of the one behind, and both then run
        // the next frame. The swap makes turns 0 and 2 go from native to interpreted, and turns 1
        // and 3 the other way.
        for (u32 turn = 0; turn < 4; ++turn) {
            run_frame(*ahead);
            REQUIRE(load_raw_parts_state(*behind, *capture_raw_parts_state(*ahead)));
            run_frame(*ahead);
            run_frame(*behind);
            REQUIRE(memory_digest(*ahead) == memory_digest(*behind));
            std::swap(ahead, behind);
        }
    }
}
