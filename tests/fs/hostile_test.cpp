/*
 * Runs each stored fuzz image through the readers with a mod laid over it, and asks only that
 * nothing throws, whatever the result.
 */
#include <doctest/doctest.h>

#include "base/files.h"
#include "fs/read_everything.h"
#include "support/sandbox.h"

TEST_CASE("inputs that are hard on the readers") {
    const TempFolder mod;
    make_mod_to_read_with(mod.path);
    const auto inputs = *base::list_folder(source_file("tests/fuzz/images"));
    REQUIRE_FALSE(inputs.empty());
    for (const auto& input : inputs) {
        CAPTURE(input.filename());
        CHECK_NOTHROW(read_everything(*base::read_file(input), mod.path));
    }
}
