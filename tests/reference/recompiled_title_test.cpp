// The library that a whole recompile leaves, running its title.
#include <doctest/doctest.h>

#include "recompiler/build.h"
#include "support/bare_program.h"

TEST_CASE("a recompiled title computes what the interpreter does, with its natives on and off") {
    BareProgram interpreted("variety");
    interpreted.interpret();
    REQUIRE(interpreted.output.starts_with("variety "));

    const TempFolder temp;
    const auto library = recompiler::recompile(title_file("variety.cia"), {.output_folder = temp.path},
                                               [](const recompiler::RecompileProgress&) {});
    REQUIRE(library);
    const auto code = contract::open_library(*library);
    REQUIRE(code->natives);

    const auto slices_needed = [&](bool natives, i32 slice) {
        *code->natives = natives;
        BareProgram native("variety");
        u64 slices = 0;
        native.run_native(*code, slice, [&] { ++slices; });
        CHECK(native.output == interpreted.output);
        CHECK_MESSAGE(native.cpu.cycles == 0, "instructions were interpreted");
        return slices;
    };
    // In short slices a native often lacks the budget, and hands over to the title's own routine.
    for (const i32 slice : {1, 50, 130}) slices_needed(true, slice);
    // The title's routines are far slower than the ones whose cost a native charges.
    CHECK(2 * slices_needed(true, 10'000) < slices_needed(false, 10'000));
}
