/*
 * Runs compute.linux.elf under qemu-arm as an ARM11 MPCore and compares its output with the stored
 * expected.txt, so those expectations rest on an independent emulator.
 */
#include <doctest/doctest.h>

#include "base/files.h"
#include "base/process.h"
#include "support/sandbox.h"

TEST_CASE("the expected output of compute is what qemu-arm prints") {
    const auto qemu = base::run_process(
        {.program = "qemu-arm",
         .args = {"-cpu", "arm11mpcore", base::path_to_text(title_file("compute.linux.elf"))}});
    REQUIRE(qemu);
    CHECK(qemu->succeeded());
    CHECK(qemu->output == *base::read_text_file(source_file("titles/compute/expected.txt")));
}
