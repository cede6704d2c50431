#include <doctest/doctest.h>

#include "base/bytes.h"
#include "base/environment.h"
#include "base/file_map.h"
#include "base/files.h"
#include "base/paths.h"
#include "support/sandbox.h"

TEST_CASE("files are written, replaced, listed and mapped under any name") {
    const TempFolder folder;
    const auto path = folder / "é 日本.bin";
    REQUIRE(base::write_file(path, "old\r\n"));
    CHECK(*base::read_text_file(path) == "old\r\n");
    REQUIRE(base::replace_file(path, base::bytes_of("new")));
    CHECK(base::text_of(base::FileMap::open(path)->bytes()) == "new");

    REQUIRE(base::write_file(folder / "empty", ""));
    CHECK(base::FileMap::open(folder / "empty")->bytes().empty());
    CHECK(*base::list_folder(folder.path) == std::vector{folder / "empty", path});

    CHECK_FALSE(base::read_file(folder / "missing"));
    CHECK_FALSE(base::read_file(folder.path));
    CHECK_FALSE(base::FileMap::open(folder.path));
}

TEST_CASE("a mapped page that its file has lost reads as zeros, and whoever reads it can know" *
          doctest::skip(base::on_windows)) {
    const TempFolder folder;
    REQUIRE(base::write_file(folder / "game", std::string(100'000, 'x')));
    const base::FileMap map = *base::FileMap::open(folder / "game");
    std::filesystem::resize_file(folder / "game", 8192);
    CHECK(base::survive_shrinking_files([&] { CHECK(map.bytes()[8191] == 'x'); }));
    CHECK_FALSE(base::take_lost_page());
    CHECK(map.bytes()[50'000] == 0);
    CHECK(base::take_lost_page());
    CHECK_FALSE(base::survive_shrinking_files([&] { CHECK(map.bytes()[90'000] == 0); }));
}

TEST_CASE("a write that fails says so and leaves the old file") {
    const TempFolder folder;
    REQUIRE(base::write_file(folder / "save", "old"));
    REQUIRE(base::create_folders(folder / "save.new"));
    CHECK_FALSE(base::replace_file(folder / "save", base::bytes_of("new")));
    CHECK(*base::read_text_file(folder / "save") == "old");
    if (!base::on_windows) CHECK_FALSE(base::write_file("/dev/full", "x"));
}

TEST_CASE("a set variable names the user's folder on every system; else only Linux has one") {
    const ScopedVariable data("APPDATA", "given"), cache("LOCALAPPDATA", "");
    const ScopedVariable home("HOME", "/home/me"), xdg("XDG_CACHE_HOME", std::nullopt);
    CHECK(base::user_data_dir("morvek") == std::filesystem::path("given") / "morvek");
    if (base::on_windows) {
        CHECK_FALSE(base::user_cache_dir("tolvane"));
    } else {
        CHECK(base::user_cache_dir("tolvane") == "/home/me/.cache/tolvane");
    }
}
