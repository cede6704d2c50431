/*
 * Boots one title, runs it for ten frames and compares its exit and printed text with the expected
 * ones.
 */
#include <doctest/doctest.h>

#include "support/titles.h"

TEST_CASE("the interpreter runs compute to the checksums of qemu-arm") {
    const auto system = boot_title("compute");
    CHECK(run_frames(*system, 10) == core::StepOutcome::exited);
    CHECK(printed_text(*system) == expected_text("compute"));
    CHECK(system->memory.unmapped_accesses.total == 0);
}
