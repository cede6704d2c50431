/*
 * Lays a folder of mods over a packaged game, takes the level 3 image of the resulting RomFS, and
 * has Python's titlekit module and files_in_level3 list it independently. The two listings must
 * agree as text.
 */
#include <algorithm>

#include <doctest/doctest.h>

#include "base/process.h"
#include "support/packaged.h"
#include "support/sandbox.h"

TEST_CASE("the title kit finds every file of a modded RomFS through its hash tables") {
    const TempFolder folder;
    put_file(folder / "romfs/data/title.bin", "replaced");
    put_file(folder / "romfs_ext/data/sound.bin.stub", "");
    put_file(folder / "romfs_ext/many/3.txt.stub", "");
    // File n holds n letters, so a mixed-up entry shows in the contents, and file 0 is empty.
    for (int number = 0; number < 40; ++number)
        put_file(folder / fmt::format("romfs/\U0001F3AE {}/added", number), std::string(number, 'x'));
    fs::Ncch game = open_packaged("game.cxi");
    REQUIRE(game.lay_mods(folder.path));
    const std::vector<u8> level3 = level3_of(game);
    put_file(folder / "level3", level3);

    std::string expected;
    for (const auto& [path, contents] : files_in_level3(level3)) expected += path + " " + contents + "\n";
    const std::string list =
        "import sys, titlekit\n"
        "for path, data in sorted(titlekit.read_level3(open(sys.argv[1], 'rb').read()).items()):\n"
        "    print(path, data.decode())";
    const auto kit =
        base::run_process({.program = "python3",
                           .args = {"-B", "-Xutf8", "-c", list, base::path_to_text(folder / "level3")},
                           .working_dir = source_file("tools")});
    REQUIRE(kit);
    CHECK(kit->errors == "");
    CHECK(kit->output == expected);
    // The replacement changes no count, the two stubs take two of 25 files away, and the 40 new
    // ones come on top: 63 lines.
    CHECK(std::ranges::count(expected, '\n') == 25 - 2 + 40);
}
