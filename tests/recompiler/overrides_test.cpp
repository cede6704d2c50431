/*
 * Checks how override markers are read from C text and gathered from a folder. parse_overrides
 * gets short texts and must give either the full list of specs or one error, whose message is
 * compared word for word. collect_overrides then runs on a temporary folder, where the same errors
 * must also name the file that they came from.
 */
#include "recompiler/overrides.h"

#include <doctest/doctest.h>

#include "base/files.h"
#include "support/sandbox.h"

using namespace recompiler;

TEST_CASE("overrides are found outside comments and literals, under the names that the preprocessor makes") {
    // The delimiter c is needed because the text itself holds a `)"`. Names keep the spelling of
    // the address while the number is its value, so 0x00100 gives override_0x00100 and 0x100, and
    // 0256 is decimal 256, not C's octal.
    const auto specs = parse_overrides(R"c(
        // RECOMP_OVERRIDE(1)
        /* RECOMP_OVERRIDE(2) */ "\" RECOMP_OVERRIDE(3)" '"' MY_RECOMP_OVERRIDE(4) RECOMP_OVERRIDES(5)
        RECOMP_OVERRIDE
            ( 0x00100 /* ) */ ) { return RECOMP_ORIGINAL(6); }
        RECOMP_OVERRIDE_IN(Plug_1, 0256) RECOMP_OVERRIDE(4294967295) /* RECOMP_OVERRIDE(7))c");
    REQUIRE(specs);
    CHECK(*specs ==
          std::vector<OverrideSpec>{{"override_0x00100", "original_0x00100", {}, 0x100},
                                    {"override_Plug_1_0256", "original_Plug_1_0256", "Plug_1", 256},
                                    {"override_4294967295", "original_4294967295", {}, 0xFFFFFFFF}});
    for (const char* unfinished : {"\"open\\", "'", "// no end", "/*/", "RECOMP_OVERRIDE_IN "})
        CHECK(parse_overrides(unfinished)->empty());
}

TEST_CASE("a malformed override is refused with its reason") {
    // Duplicates are found by value: 0X100 and 256 are spelled differently but are one address.
    // 0x100000000 is the first value that no longer fits in 32 bits.
    const std::pair<const char*, std::string> cases[] = {
        {"RECOMP_OVERRIDE(1", "a RECOMP_OVERRIDE is not closed"},
        {"RECOMP_OVERRIDE(a, 1)", "RECOMP_OVERRIDE takes an address"},
        {"RECOMP_OVERRIDE_IN(1)", "RECOMP_OVERRIDE_IN takes a module and an offset"},
        {"RECOMP_OVERRIDE()", " is not an address"},
        {"RECOMP_OVERRIDE(0x100u)", "0x100u is not an address"},
        {"RECOMP_OVERRIDE(0x+5)", "0x+5 is not an address"},
        {"RECOMP_OVERRIDE(0x100000000)", "0x100000000 is not an address"},
        {"RECOMP_OVERRIDE((0x100))", "(0x100 is not an address"},
        {"RECOMP_OVERRIDE_IN(a.b, 1)", "a.b is not a module name"},
        {"RECOMP_OVERRIDE(0X100) RECOMP_OVERRIDE(256)", "0x00000100 is overridden twice"},
    };
    for (const auto& [text, message] : cases) CHECK(parse_overrides(text).error().message == message);
}

TEST_CASE("a folder gives its C files in byte order, and a file itself") {
    const TempFolder temp;
    // Only B.c and a.c count, B first since its byte 0x42 is below 0x61. Both override address 8,
    // which is not refused across files.
    for (const char* name : {"a.c", "B.c", "c.C", "d.h", ".c"})
        REQUIRE(base::write_file(temp / name, "RECOMP_OVERRIDE(8)"));

    const auto files = collect_overrides(temp.path);
    REQUIRE(files->size() == 2);
    CHECK(files->front().path == temp / "B.c");
    CHECK(collect_overrides(temp / "d.h")->at(0).overrides.at(0).address == 8);

    const std::string name = base::path_to_text(temp / "a.c");
    // The byte 0xFF occurs nowhere in UTF-8. B.c is still good, yet one bad file fails the whole
    // folder.
    REQUIRE(base::write_file(temp / "a.c", "\xFF"));
    CHECK(collect_overrides(temp.path).error() ==
          base::fail("could not read {}, stream did not contain valid UTF-8", name));
    REQUIRE(base::write_file(temp / "a.c", "RECOMP_OVERRIDE(x)"));
    CHECK(collect_overrides(temp.path).error() == base::fail("{}, x is not an address", name));
}
