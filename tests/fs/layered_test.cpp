/*
 * Lays a mod's folder over the RomFS of a packaged game and compares the outcome file by file.
 * Whole files go under romfs, patches and stubs under romfs_ext; lay() then builds game.overlay,
 * and level3_of reads the game with it. Each test edits `expected`, which starts as the untouched
 * content, into what should come out. Files added by a mod are read from its folder later on, so
 * the folder must still be there when the image is read.
 */
#include <doctest/doctest.h>

#include "base/bytes.h"
#include "base/environment.h"
#include "base/files.h"
#include "support/log_capture.h"
#include "support/packaged.h"
#include "support/sandbox.h"

using namespace fs;

namespace {

using namespace std::string_literals;

struct ModdedGame {
    TempFolder mod;
    Ncch game = open_packaged("game.cci");
    std::map<std::string, std::string> expected = files_in_level3(level3_of(game));
    LogCapture log;

    // Can be called repeatedly, and each call starts over from the folder's present content. A
    // result without counts means that nothing was laid, and is returned as zeros.
    ModCounts lay() {
        const auto counts = game.lay_mods(mod.path);
        REQUIRE(error_of(counts) == "");
        return counts->value_or(ModCounts{});
    }

    // The log uses the system's own separators, hence make_preferred. A second warning for the
    // same file fails the check as well.
    bool warned(std::string_view file, std::string_view problem) const {
        return log.count(base::path_to_text((mod / file).make_preferred()) + std::string(problem)) == 1;
    }

    // Gives the bytes only if they come from the overlay, and nothing for a file still read from
    // the game's image. The path must exist, since the lookup is dereferenced unchecked.
    std::optional<std::vector<u8>> own_bytes(std::string_view path) const {
        const RomFsView view = *parse_romfs_level3(game.overlay->metadata, 0);
        const RomFsFileEntry file = *romfs_find_file(view, path);
        return game.overlay->file_bytes(view.data_start() + file.data_offset, file.data_size);
    }
};

} // namespace

TEST_CASE_FIXTURE(ModdedGame, "a mod replaces, adds, patches and removes files") {
    // Names match whatever their case, so this replaces data/title.bin.
    put_file(mod / "romfs/data/Title.BIN", packaged_bytes("patches/before.bin"));
    put_file(mod / "romfs/data/a-nothing.bin", "");
    put_file(mod / "romfs/data/added.bin", "12345");
    put_file(mod / "romfs/new/deep/file", "new");
    put_file(mod / "romfs_ext/data/title.bin.bps", packaged_bytes("patches/checked.bps"));
    // An IPS record is a three-byte offset, a two-byte length and the data: here one byte, `!`, at
    // offset 0. The s suffix keeps the zero bytes, at which a plain literal would end.
    put_file(mod / "romfs_ext/data/title.bin.ips", "PATCH\0\0\0\0\1!EOF"s);
    put_file(mod / "romfs_ext/README.TXT.IPS", "PATCH\0\0\0\0\1TEOF"s);
    put_file(mod / "romfs_ext/MANY/7.txt.stub", "");
    CHECK(lay() == ModCounts{.replaced = 1, .added = 3, .patched = 3, .removed = 1});
    CHECK(log.messages().empty());

    expected["data/title.bin"] = base::text_of(packaged_bytes("patches/after.bin"));
    // The patches work on the mod's replacement, not the game's file: first the BPS turns
    // before.bin into after.bin, then the IPS overwrites its first byte.
    expected["data/title.bin"][0] = '!';
    expected["data/a-nothing.bin"] = "";
    expected["data/added.bin"] = "12345";
    expected["new/deep/file"] = "new";
    expected["readme.txt"] = "The game's own readme";
    expected.erase("many/7.txt");
    const std::vector<u8> level3 = level3_of(game);
    CHECK(files_in_level3(level3) == expected);

    CHECK(base::text_of(own_bytes("data/added.bin").value()) == "12345");
    CHECK(base::text_of(own_bytes("readme.txt").value()) == "The game's own readme");
    CHECK(own_bytes("data/a-nothing.bin").value().empty());
    CHECK_FALSE(own_bytes("data/sound.bin"));

    // Reads pieces that straddle every border, into a buffer that is not blank.
    std::vector<u8> pieced;
    for (size_t count = 1; count != 0;) {
        // The filler shows up in the comparison if a read counts padding between files without
        // writing zeros to it.
        std::vector<u8> piece(7, 0xEE);
        count = game.overlay->read_at(*game.image, pieced.size(), piece);
        pieced.insert(pieced.end(), piece.begin(), piece.begin() + count);
    }
    CHECK(pieced == level3);

    std::filesystem::remove(mod / "romfs/data/added.bin");
    // The size was fixed when the mod was laid, so five zero bytes stand in for the missing file
    // and the files behind it keep their places.
    CHECK(files_in_level3(level3_of(game)).at("data/added.bin") == std::string(5, '\0'));
    CHECK(warned("romfs/data/added.bin", " can't be read"));
}

TEST_CASE_FIXTURE(ModdedGame, "files that do not apply are named, and lay nothing") {
    // Laid first so that there is an overlay to drop: when nothing applies the next time, it must
    // be gone and not linger.
    put_file(mod / "romfs/readme.txt", "an earlier mod");
    CHECK(lay().replaced == 1);
    std::filesystem::remove(mod / "romfs/readme.txt");

    put_file(mod / "romfs_ext/readme.txt", "");
    put_file(mod / "romfs_ext/other.bin.stub", "");
    // The warning names the unknown directory, not the stub inside it.
    put_file(mod / "romfs_ext/other/x.stub", "");
    put_file(mod / "romfs_ext/readme.txt.bps", packaged_bytes("patches/checked.bps"));
    CHECK(lay() == ModCounts{});
    CHECK(game.overlay == nullptr);
    CHECK(warned("romfs_ext/readme.txt", " is not a patch or a stub"));
    CHECK(warned("romfs_ext/other.bin.stub", " is for a file the game doesn't have"));
    CHECK(warned("romfs_ext/other", " is for a directory the game doesn't have"));
    CHECK(warned("romfs_ext/readme.txt.bps", ": the patch is for another version of the file"));
}

TEST_CASE_FIXTURE(ModdedGame, "files that systems leave in folders are no part of a mod") {
    for (const char* name : {".DS_Store", "data/._title.bin", "data/Thumbs.db", "__MACOSX/title.bin"})
        put_file(mod / "romfs" / name, "left");
    put_file(mod / "romfs_ext/desktop.ini", "left");
    CHECK(lay() == ModCounts{});
    CHECK(log.messages().empty());

    put_file(mod / "romfs/data/title.bin", "mod");
    CHECK(lay() == ModCounts{.replaced = 1});
    expected["data/title.bin"] = "mod";
    CHECK(files_in_level3(level3_of(game)) == expected);
}

TEST_CASE_FIXTURE(ModdedGame, "paths begin in a lone nameless directory, and an exact name wins") {
    // The two names differ only in case, so a lookup that ignores case could pick the wrong one.
    const RomFsImageEntry entries[] = {{"/A.bin", {1}}, {"/a.bin", {2}}, {"/cut.bin", {3, 4}}};
    std::vector<u8> level3 = build_romfs_image(entries);
    // Metadata and image have to be exchanged together, as the offsets in one refer to the other.
    game.romfs = *parse_romfs_level3(level3, 0);
    game.image = std::make_shared<RomImage>(level3);
    put_file(mod / "romfs/a.bin", "mod");
    CHECK(lay() == ModCounts{.replaced = 1});
    expected = {{"/A.bin", "\1"}, {"/a.bin", "mod"}, {"/cut.bin", "\3\4"}};
    CHECK(files_in_level3(level3_of(game)) == expected);

    // Takes away the last byte of cut.bin while the metadata still gives it two. Even a patch
    // without records has to read its source, and a broken game image fails the whole call instead
    // of giving a warning.
    level3.pop_back();
    game.image = std::make_shared<RomImage>(level3);
    put_file(mod / "romfs_ext/cut.bin.ips", "PATCHEOF");
    CHECK(error_of(game.lay_mods(mod.path)) == "malformed RomFS: a file runs past the end of the image");
}

TEST_CASE_FIXTURE(ModdedGame, "links and odd names in a mod's folder" * doctest::skip(base::on_windows)) {
    put_file(mod / "romfs/data/added.bin", "once");
    put_file(mod / "romfs/\xFF.bin", "");
    // This leads back to romfs and the next link to data itself, so following either would never
    // end.
    std::filesystem::create_directory_symlink("..", mod / "romfs/data/up");
    std::filesystem::create_directory_symlink(".", mod / "romfs/data/here");
    CHECK(lay() == ModCounts{.added = 1});
    CHECK(log.count("lies too deep or inside itself") == 2);
    CHECK(log.has("has a name a RomFS can't hold"));

    const TempFolder player;
    put_file(player / "keys", "secret");
    put_file(mod / "notes", "inside");
    // Leads out of romfs but stays within the mod's folder, so it is followed and counts as the
    // second added file.
    std::filesystem::create_symlink("../../notes", mod / "romfs/data/notes");
    for (const auto& [link, target] : {std::pair{"romfs/dangling", std::filesystem::path("nowhere")},
                                       {"romfs/keys", player / "keys"},
                                       {"romfs/player", player.path},
                                       {"romfs_ext", player.path}}) {
        std::filesystem::create_symlink(target, mod / link);
        CHECK(lay() == ModCounts{.added = 2});
        CHECK(warned(link, " leads out of the mod's folder, it is left out"));
        // Removed again so that the next round has just one bad link and each warning can be told
        // apart.
        std::filesystem::remove(mod / link);
    }

    // The mod's folder may itself be reached through a link; its files are then measured against
    // the real folder and not taken for strays.
    std::filesystem::create_symlink(mod.path, player / "linked");
    CHECK(*game.lay_mods(player / "linked") == ModCounts{.added = 2});
}
