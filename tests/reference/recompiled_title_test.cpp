// The library that a whole recompile leaves, running its title.
#include <doctest/doctest.h>

#include "recompiler/build.h"
#include "support/bare_program.h"

TEST_CASE("a recompiled title computes what the interpreter does in the same time, natives on and off") {
    BareProgram interpreted("variety");
    interpreted.interpret();
    REQUIRE(interpreted.output.starts_with("variety "));

    const TempFolder temp;
    const auto library = recompiler::recompile(title_file("variety.cia"), {.output_folder = temp.path},
                                               [](const recompiler::RecompileProgress&) {});
    REQUIRE(library);
    const auto code = contract::open_library(*library);
    REQUIRE(code->natives);

    for (const bool natives : {true, false}) {
        *code->natives = natives;
        // In short slices a native often lacks the budget, and hands over to the title's own routine.
        for (const i32 slice : {1, 50, 700, 1'000'000'000}) {
            BareProgram native("variety");
            CHECK(native.run_native(*code, slice) == interpreted.cpu.cycles);
            CHECK(native.output == interpreted.output);
            CHECK_MESSAGE(native.cpu.cycles == 0, "instructions were interpreted");
        }
    }
}
