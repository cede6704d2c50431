// Which recompiled code runs after a state was loaded.
#include <doctest/doctest.h>

#include "core/state/save_state.h"
#include "support/log_capture.h"
#include "support/native_title.h"
#include "support/states.h"

using namespace core;

// The title loads a module at one place and later at another, and a patch then changes a function
// in place. Two states, one from before both and one from after, are loaded in turn, and the
// lookups and the printed course must match the state each time.
TEST_CASE("after a load, recompiled code follows the state's modules and its changes to the code") {
    const LogCapture log;
    const NativeTitle title("errands");
    const auto system = title.boot({.data_dir = title.folder.path});
    CodeRegistry& registry = system->recompiled.registry.value();
    const auto saved = [&] { return *save_state(*system, StateRegions::compressed); };
    // Looks the address up anew at each call, since it changes with the module that was loaded
    // last.
    const auto churn = [&] { return system->modules.loaded.back().named_exports.at("churn"); };
    const auto is_native = [&](u32 address) { return lookup_entry(registry, address) != nullptr; };

    play_frames(*system, 20);
    const std::vector<u8> plain = saved();
    const u32 first_place = churn();
    const std::string plain_course = play_frames(*system, 110);
    const u32 second_place = churn();
    REQUIRE(second_place != first_place);

    // As a cheat would: `mix` becomes "mov r0, r1; bx lr".
    const u32 mix = system->modules.loaded.front().named_exports.at("mix");
    system->memory.invalidate_word(mix, 0xE1A00001);
    system->memory.invalidate_word(mix + 4, 0xE12FFF1E);
    // The check is what makes the registry notice the patched words.
    REQUIRE(count_changed_functions(registry, system->memory) > 0);
    const std::vector<u8> patched = saved();
    const std::string patched_course = play_frames(*system, 30);

    REQUIRE(load_state(*system, plain));
    CHECK(is_native(first_place));
    CHECK_FALSE(is_native(second_place));
    CHECK(is_native(mix));
    CHECK(play_frames(*system, 110) == plain_course);

    // Goes back to unpatched code first, so that the next load has to bring back both the module's
    // new place and the patch.
    REQUIRE(load_state(*system, plain));
    REQUIRE(load_state(*system, patched));
    CHECK(is_native(second_place));
    CHECK_FALSE(is_native(mix));
    CHECK(play_frames(*system, 30) == patched_course);
}
