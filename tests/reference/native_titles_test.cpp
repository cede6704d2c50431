// Our titles on the whole console, recompiled against interpreted.
#include <doctest/doctest.h>

#include "base/hash.h"
#include "base/text.h"
#include "core/loader/library.h"
#include "support/native_title.h"

using namespace core;

namespace {

// A limit as well as a length: a title that has not exited by then fails the test.
constexpr u32 frames_to_the_end = 60;

/// A digest of the title's code, constants and variables.
u64 memory_digest(System& system) {
    const fs::ExHeader& exheader = system.title.game->exheader;
    // One range from the start of the code to the end of the zeroed variables, which follow the
    // data. Whatever lies between the segments is included.
    std::vector<u8> bytes(exheader.data.address + exheader.data.size + exheader.bss_size -
                          exheader.text.address);
    system.memory.read_bytes(exheader.text.address, bytes);
    return base::fnv1a(bytes);
}

// Takes the system over and gives it back, so that a boot can be written inside the call.
std::unique_ptr<System> run_to_the_end(std::unique_ptr<System> system) {
    REQUIRE(run_frames(*system, frames_to_the_end) == StepOutcome::exited);
    return system;
}

/// Boots a title whose system calls are all left to the run loop.
std::unique_ptr<System> boot_plainly(const NativeTitle& title) {
    auto system = title.boot({.spin_detection = false});
    // Can be set only after the boot, which creates the registry.
    system->recompiled.registry->answers_in_place = false;
    return system;
}

} // namespace

TEST_CASE("compute ends with the interpreter's results and memory") {
    const NativeTitle title("compute");
    const auto interpreted = run_to_the_end(boot_title("compute"));
    const auto native = run_to_the_end(title.boot());
    CHECK(printed_text(*native) == expected_text("compute"));
    CHECK(memory_digest(*native) == memory_digest(*interpreted));
    // Shows that translated code did the work. If the title had fallen back to the interpreter,
    // the checks above would pass all the same.
    CHECK(interpreted_percent(*native) < 1);
}

// The three systems stop after an equal number of frames and not at the title's end, so memory and
// cycles are compared in the middle of the run.
TEST_CASE("threads does exactly the same on translated code, whoever answers its calls") {
    constexpr u32 frames = 30;
    const NativeTitle title("threads");
    const auto interpreted = boot_title("threads"), native = title.boot(), plain = boot_plainly(title);
    for (System* system : {interpreted.get(), native.get(), plain.get()}) run_frames(*system, frames);
    CHECK(printed_text(*native) == printed_text(*interpreted));
    for (System* system : {interpreted.get(), plain.get()}) {
        CHECK(memory_digest(*native) == memory_digest(*system));
        CHECK(native->cpu.cycles == system->cpu.cycles);
    }
}

// The three runs differ in who handles a call: the run loop, the translated code in place, or the
// latter with waiting loops skipped. The title's output must not reveal which.
TEST_CASE("spin sees the same ticks whether its calls are dispatched, answered in place or skipped") {
    const NativeTitle title("spin");
    const auto plain = run_to_the_end(boot_plainly(title));
    const auto in_place = run_to_the_end(title.boot({.spin_detection = false}));
    const auto skipping = run_to_the_end(title.boot());
    CHECK(printed_text(*in_place) == printed_text(*plain));
    CHECK(printed_text(*skipping) == printed_text(*plain));
    // Skipped rounds of a loop still count as executed instructions, so the totals must agree.
    CHECK(skipping->clocks.recompiled_instructions == plain->clocks.recompiled_instructions);
    // More than half of the run was skipped, without which the comparison would prove little about
    // skipping.
    CHECK(skipping->recompiled.spin.skipped_cycles > skipping->cpu.cycles / 2);
    CHECK(memory_digest(*skipping) == memory_digest(*run_to_the_end(boot_title("spin"))));

    // The title may also begin in the interpreter, and be given its library between any two frames.
    const auto swapping = boot_title("spin");
    // The first frame is interpreted. The library is then handed over again after each frame that
    // leaves the title running, so a swap has to preserve whatever state the frame ended in.
    swapping->config.recompiled = true;
    while (run_frame(*swapping) == StepOutcome::running) REQUIRE(hot_swap_library(*swapping, title.library));
    CHECK(swapping->recompiled.spin.skipped_cycles > 0);
    CHECK(memory_digest(*swapping) == memory_digest(*skipping));
}

// Besides the output, the test makes sure that each way of answering was really in use.
TEST_CASE("ledger gets the same results at the same ticks, call by call, whoever answers") {
    const NativeTitle title("ledger");
    const auto plain = run_to_the_end(boot_plainly(title));
    const auto in_place = run_to_the_end(title.boot({.spin_detection = false}));
    const auto skipping = run_to_the_end(title.boot());
    CHECK(printed_text(*in_place) == printed_text(*plain));
    CHECK(printed_text(*skipping) == printed_text(*plain));

    // No call was answered in place, so this run is a true reference for the other two.
    CHECK(plain->recompiled.registry->answered_calls == 0);
    CHECK(in_place->recompiled.registry->sites.wait != 0);
    CHECK(skipping->recompiled.spin.skipped_cycles > 0);
}

TEST_CASE(
    "yielding and polling end on time, answered in place when translated and skipped when interpreted") {
    const NativeTitle title("polling");
    const auto plain = run_to_the_end(boot_plainly(title));
    const auto in_place = run_to_the_end(title.boot());
    const auto interpreted = run_to_the_end(boot_title("polling"));
    CHECK(printed_text(*in_place) == printed_text(*plain));
    CHECK(in_place->clocks.next_reschedule_tick == plain->clocks.next_reschedule_tick);
    // More than 99 % of the interpreter's cycles were skipped as idle.
    CHECK(interpreted->idle.skipped > interpreted->cpu.cycles / 100 * 99);
    CHECK(printed_text(*interpreted) == printed_text(*plain));
    const std::vector<std::string> words = base::split_words(printed_text(*plain));
    // Five pairs of a label and a number of ticks, so the numbers are at the odd places.
    REQUIRE(words.size() == 10);
    // Each wait may end less than 400 ticks after 20 ms. The subtraction is unsigned, so ending
    // even one tick early wraps to a huge number and fails as well.
    for (size_t i = 1; i < words.size(); i += 2)
        CHECK_MESSAGE(*base::parse_integer<u64>(words[i]) - ns_to_ticks(20'000'000) < 400, words[i - 1]);
}

TEST_CASE("a first build leaves neither a Thumb switch nor a division to the interpreter") {
    const NativeTitle title("workloads");
    const auto native = run_to_the_end(title.boot());
    CHECK(printed_text(*native) == printed_text(*run_to_the_end(boot_title("workloads"))));
    // Far stricter than the 1 % of other titles, so that even a few instructions left to the
    // interpreter on a busy path would show.
    CHECK(interpreted_percent(*native) < 0.05);
    // This is where the long jump lands in Thumb code: only a value in memory leads there.
    CHECK(native->recompiled.hints->addresses.size() == 1);
}

TEST_CASE("modules run translated wherever they are loaded") {
    const NativeTitle title("modules");
    const auto native = run_to_the_end(title.boot());
    CHECK(printed_text(*native) == expected_text("modules"));
    CHECK(memory_digest(*native) == memory_digest(*run_to_the_end(boot_title("modules"))));
    CHECK(interpreted_percent(*native) < 1);
    // By the time the title has exited, no module may still be registered at a place.
    CHECK(native->recompiled.registry->code.placements.empty());
}

// Makes one function stale in each round and runs the title to its end, so that each function has
// once been interpreted among translated callers and callees. The output must stay that of a fully
// interpreted run.
TEST_CASE("any one function may go stale, the divisions under the natives too") {
    const NativeTitle title("variety");
    const std::string expected = printed_text(*run_to_the_end(boot_title("variety")));
    // `origins` refers to data of the loaded library, so this system has to live as long as the
    // loop.
    const auto keeps_library_loaded = title.boot();
    const contract::Origins& origins = *keeps_library_loaded->recompiled.registry->code.origins;

    for (u32 function = 0; function < origins.count; ++function) {
        const u32 address = origins.functions[function].start;
        CAPTURE(address);
        auto system = title.boot();
        CodeRegistry& registry = *system->recompiled.registry;
        // An earlier round may have switched the natives off, in the library that all rounds share.
        registry.natives_wanted = true;

        // The function stays marked as stale until the next check, so the interpreter runs the right code.
        const u32 word = bus_read32(system->memory, address);
        // Flipping one bit is enough for the check to mark the function. The word is put back
        // after the check, since the mark is made there and not by the write.
        system->memory.invalidate_word(address, word ^ 1);
        count_changed_functions(registry, system->memory);
        system->memory.invalidate_word(address, word);
        // Read through the first system's reference, which works because the rounds share one
        // library.
        CHECK(origins.stale[function] == 1);
        CHECK((lookup_entry(registry, address) == nullptr));
        CHECK(printed_text(*run_to_the_end(std::move(system))) == expected);
    }
}
