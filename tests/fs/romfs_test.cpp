/*
 * Reads the same packaged RomFS out of a game and as a bare level 3 image, and looks files up in
 * it. Then it spoils the tables of its own RomFsView to see that listings still end, and rebuilds
 * the image byte for byte. The last case pins the bucket count, by number of entries and by
 * environment variable.
 */
#include <doctest/doctest.h>

#include "base/bytes.h"
#include "fs/romfs_build.h"
#include "support/packaged.h"
#include "support/sandbox.h"

using namespace fs;

TEST_CASE("files are found by path, whatever their ASCII case") {
    for (const auto& level3 : {level3_of(open_packaged("game.cxi")), packaged_bytes("game.level3")}) {
        const RomFsView view = *parse_romfs_level3(level3, 0);
        const auto contents = [&](std::string_view path) {
            const auto file = romfs_find_file(view, path);
            return file ? std::string(base::text_of(romfs_file_bytes(view, level3, *file).value()))
                        : error_of(file);
        };
        CHECK(contents("//Data//Title.BIN") == "TITLE");
        CHECK(contents("data/levels/\u9762\U0001F3AE.MAP") == "a name beyond ASCII");
        CHECK(contents("many/19.txt") == "19");
        for (const std::string path : {"/", "data", "data/title", "readme.txt/x"})
            CHECK(contents(path) == "path not found in RomFS: " + path);
    }
    // 0xD800 is half a surrogate pair and becomes U+FFFD; the fifth byte makes no whole unit and
    // is dropped.
    CHECK(decode_utf16_name(std::array<u8, 5>{0x00, 0xD8, 'a', 0, 'b'}) == "\uFFFDa");
}

TEST_CASE("a damaged or looped chain ends the list") {
    RomFsView view = open_packaged("game.cxi").romfs.value();
    const RomFsDirEntry root = *romfs_root_dir(view);
    const RomFsDirEntry data = romfs_dir_subdirs(view, root).at(0);
    const auto files = romfs_dir_files(view, data);
    REQUIRE(files.size() == 3);

    // Links the third file back to the first. The list must stop at three and not go round.
    base::store(&view.file_table[files[2].offset + 4], files[0].offset);
    CHECK(romfs_dir_files(view, data).size() == 3);
    // A name as long as the whole table can't fit behind its entry, so the third file drops out.
    base::store<u32>(&view.file_table[files[2].offset + 0x1C], view.file_table.size());
    CHECK(romfs_dir_files(view, data).size() == 2);

    RomFsDirEntry holds_its_parents = data;
    RomFsWalk walk(view);
    CHECK(walk.subdirs(root).size() == 2);
    // A folder whose first child is the root or itself would send a recursive walk round for ever.
    for (const u32 ancestor : {root.offset, data.offset}) {
        holds_its_parents.first_child = ancestor;
        CHECK(walk.subdirs(holds_its_parents).empty());
    }

    // The u32 at 0x14 ends with byte 0x17, the 24th, and 23 are left.
    view.dir_table.resize(0x17);
    CHECK(error_of(romfs_root_dir(view)) == "read past end of data: offset 0x14 in a 23-byte region");
}

TEST_CASE("the builder writes the very bytes that the kit writes") {
    const std::vector<u8> from_kit = packaged_bytes("game.level3");
    const auto files = files_in_level3(from_kit);
    std::vector<std::string> paths{"readme.txt", "data/title.bin", "data/empty.bin", "data/sound.bin",
                                   "data/levels/\u9762\U0001F3AE.map"};
    for (int number = 0; number < 20; ++number) paths.push_back(fmt::format("many/{}.txt", number));

    std::vector<RomFsImageEntry> entries;
    for (const std::string& path : paths) {
        // Contents come from the kit's own image, so a difference below lies in the layout or in a
        // path that the list lacks.
        const std::string& contents = files.at("/" + path);
        entries.push_back({"/" + path, {contents.begin(), contents.end()}});
    }
    CHECK(build_romfs_image(entries) == from_kit);
}

TEST_CASE("bucket counts, and the variable that forces them") {
    // These aren't simply primes: from 284 the count passes over 289, 17 times 17, to 293, yet
    // 361, 19 times 19, is accepted.
    for (const auto& [entries, buckets] :
         {std::pair{0, 3}, {3, 3}, {4, 5}, {18, 19}, {20, 23}, {284, 293}, {360, 361}})
        CHECK(romfs_bucket_count(entries) == buckets);
    // A plus sign is taken. A negative, trailing letters, zero and 2^32, one more than a u32
    // holds, fall back to 23, the usual count for 20 entries.
    for (const auto& [value, buckets] :
         {std::pair{"7", 7}, {"+12", 12}, {"-3", 23}, {"12a", 23}, {"0", 23}, {"4294967296", 23}}) {
        const ScopedVariable forced("MORVEK_ROMFS_BUCKETS", value);
        CHECK(romfs_bucket_count(20) == buckets);
    }
}
