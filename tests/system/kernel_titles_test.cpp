// Our titles on the kernel and the run loop. Their expected.txt files were worked out by hand.
#include <doctest/doctest.h>

#include "support/log_capture.h"
#include "support/titles.h"

using namespace core;

namespace {

/// Enough for the scenes of `threads` and its first beat.
constexpr u32 frames_to_first_beat = 15;

// Adds one line for each beat to the text of the scenes, so threads_output(2) ends with beats 1
// and 2.
std::string threads_output(u32 beats) {
    std::string text = expected_text("threads");
    for (u32 beat = 1; beat <= beats; ++beat) text += fmt::format("beat {} after 100 ms\n", beat);
    return text;
}

// Uses REQUIRE throughout, so the first difference ends the test case instead of being followed by
// others that stem from it.
void check_same_state(const System& left, const System& right) {
    REQUIRE(left.cpu.cycles == right.cpu.cycles);
    // The cast limits the comparison to the registers, which are a base of the whole CPU state.
    REQUIRE((static_cast<const cpu::CpuRegisters&>(left.cpu) == right.cpu));
    REQUIRE(left.kernel.current == right.kernel.current);
    REQUIRE(left.clocks.interpreted_instructions == right.clocks.interpreted_instructions);
    REQUIRE(left.clocks.next_reschedule_tick == right.clocks.next_reschedule_tick);
    REQUIRE(left.clocks.next_service_time == right.clocks.next_service_time);
    REQUIRE(left.idle.next_check == right.idle.next_check);
    REQUIRE(left.idle.skipped == right.idle.skipped);
    REQUIRE(left.diagnostics.instruction_trail.count == right.diagnostics.instruction_trail.count);
    REQUIRE(left.diagnostics.instruction_trail.entries == right.diagnostics.instruction_trail.entries);
    REQUIRE(left.svc.debug_output == right.svc.debug_output);
}

} // namespace

TEST_CASE("hello prints its line and ends") {
    const auto system = boot_title("hello");
    const LogCapture log;
    CHECK(run_frame(*system) == StepOutcome::exited);
    CHECK(printed_text(*system) == "Hello from the console, 2 screens ready.\n");
    CHECK(log.has("[guest] Hello from the console"));

    // A title that has ended must stay ended: another frame gives the same outcome and uses no
    // cycles.
    const u64 cycles = system->cpu.cycles;
    CHECK(run_frame(*system) == StepOutcome::exited);
    CHECK(system->cpu.cycles == cycles);
}

TEST_CASE("memory gets the addresses, contents and answers that the rules give") {
    const auto system = boot_title("memory");
    CHECK(run_frames(*system, 5) == StepOutcome::exited);
    CHECK(printed_text(*system) == expected_text("memory"));
    CHECK(system->memory.unmapped_accesses.total == 0);
}

TEST_CASE("threads runs ten seconds, and interprets next to nothing while it waits") {
    const auto system = boot_title("threads");
    run_frames(*system, frames_to_first_beat);
    // Taken after the scenes, so that the difference below counts only what is interpreted while
    // the title waits.
    const u64 scenes = system->clocks.interpreted_instructions;
    CHECK(run_frames(*system, 600 - frames_to_first_beat) == StepOutcome::running);
    // The run is 600 frames in all, about ten seconds. 99 beats of 100 ms fill 9.9 of them, and
    // the scenes take up the rest.
    CHECK(printed_text(*system) == threads_output(99));
    // Allows less than one interpreted instruction for every thousand cycles that have passed
    // since boot.
    CHECK(system->clocks.interpreted_instructions - scenes < system->cpu.cycles / 1000);
    CHECK(system->kernel.threads.size() == 7);
    CHECK(system->memory.unmapped_accesses.total == 0);
}

TEST_CASE("threads prints the same when no time is skipped") {
    // Without spin detection the waiting is run through in full, so the skipped time has to stay
    // at zero while the text is the same.
    const auto system = boot_title("threads", {.spin_detection = false});
    run_frames(*system, frames_to_first_beat);
    CHECK(printed_text(*system) == threads_output(1));
    CHECK(system->idle.skipped == 0);
}

TEST_CASE("bursts have the effects of single steps") {
    for (const char* title : {"threads", "compute"}) {
        CAPTURE(title);
        const auto bursts = boot_title(title);
        const auto single_steps = boot_title(title);
        // A profile has to see every step, so there are no bursts.
        start_profile(*single_steps);
        // Both systems advance by one frame before they are compared, so a failure points to the
        // first frame in which they part.
        for (u32 frame = 0; frame < frames_to_first_beat; ++frame) {
            REQUIRE(run_frame(*bursts) == run_frame(*single_steps));
            check_same_state(*bursts, *single_steps);
        }
    }
}
