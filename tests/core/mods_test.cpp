/*
 * Puts loose mod files into a temporary data folder and checks what the loader makes of them:
 * whether they count as a mod, which code results, when an extended header is taken, and how files
 * lie over the game and its update. The fixture opens the packaged game anew for each case, so
 * changes to it stay within that case. Files have to be in the folder before the call that reads
 * them.
 */
#include <doctest/doctest.h>

#include "base/bytes.h"
#include "base/environment.h"
#include "core/loader/loader.h"
#include "core/loader/mods.h"
#include "support/log_capture.h"
#include "support/packaged.h"
#include "support/sandbox.h"

using namespace core;

namespace {

struct GameWithMods {
    TempFolder data;
    std::filesystem::path mod = data / "mods" / "000400000FACE000";
    fs::Ncch game = open_packaged("game.cxi");
    LogCapture log;

    // Works the code out afresh at each call, so a case can change the mod's files between two
    // calls. It expects success; the check on a failure calls patched_code() directly.
    PatchedCode code() const { return *patched_code(game, data.path); }
    bool code_has(std::string_view text) const { return base::text_of(code().bytes).find(text) != text.npos; }
};

} // namespace

TEST_CASE_FIXTURE(GameWithMods, "what counts as a mod") {
    CHECK(mods_dir(data.path, packaged_program_id) == mod);
    // None of these is enough: a texture alone, an empty romfs folder, or a folder that bears the
    // name of a code file.
    put_file(mod / "textures/a.png", "");
    std::filesystem::create_directories(mod / "romfs");
    std::filesystem::create_directories(mod / "code.bin");
    CHECK_FALSE(has_mods(data.path, packaged_program_id));
    for (const char* file :
         {"romfs/a", "romfs_ext/a.stub", "exefs/code.bin", "code.ips", "code.bps", "exheader.bin"}) {
        CAPTURE(file);
        put_file(mod / file, "");
        CHECK(has_mods(data.path, packaged_program_id));
        std::filesystem::remove(mod / file);
    }

    const auto lower_case = data / "mods" / "000400000face000";
    std::filesystem::rename(mod, lower_case);
    CHECK(mod_textures_dir(data.path, packaged_program_id) ==
          (base::on_windows ? mod : lower_case) / "textures");
}

TEST_CASE_FIXTURE(GameWithMods, "code is replaced, then patched by IPS, then by BPS") {
    // The BPS patch does not match the game's bare code, so applying it ahead of the IPS patch
    // would fail as it does here.
    put_file(mod / "code.bps", packaged_bytes("patches/code.bps"));
    CHECK_FALSE(code().changed_by_mod);
    CHECK(log.has("code.bps: the patch is for another version of the file"));

    put_file(mod / "exefs/code.ips", packaged_bytes("patches/code.ips"));
    CHECK(code().changed_by_mod);
    CHECK(code_has("Here is the mods"));
    CHECK(patched_code(game, std::nullopt)->bytes == packaged_bytes("game.code"));

    std::filesystem::remove_all(mod);
    put_file(mod / "code.bin", packaged_bytes("update.code"));
    CHECK(code_has("This is the update"));
    // The update's code still lies in code.bin, so exefs/code.bin goes first. A replacement equal
    // to the game's own code is no change.
    put_file(mod / "exefs/code.bin", game.exefs_section(".code").value());
    CHECK_FALSE(code().changed_by_mod);
    put_file(mod / "exefs/code.bin", "not packed");
    CHECK(base::text_of(code().bytes) == "not packed");

    // The mod still has its code file, yet the game must have a section for it to replace.
    game.exefs.clear();
    CHECK(error_of(patched_code(game, data.path)) == "ExeFS has no .code section");
}

TEST_CASE_FIXTURE(GameWithMods,
                  "a link to a file of the player's is no code" * doctest::skip(base::on_windows)) {
    put_file(data / "keys", "secret");
    std::filesystem::create_directories(mod);
    std::filesystem::create_symlink(data / "keys", mod / "code.bin");
    CHECK_FALSE(code().changed_by_mod);
    CHECK(log.has("code.bin leads out of the mod's folder, it is left out"));
    // The content is the game's own header, which leaves the link as the reason to refuse it.
    put_file(data / "header", game.exheader_bytes());
    std::filesystem::create_symlink(data / "header", mod / "exheader.bin");
    CHECK_FALSE(read_exheader_override(game, data.path));
}

TEST_CASE_FIXTURE(GameWithMods, "an extended header is taken only when it fits the game") {
    std::vector<u8> header(game.exheader_bytes().begin(), game.exheader_bytes().end());
    base::store<u32>(&header[0x1C], 0x9000);
    header[0x0D] = 0;
    put_file(mod / "exheader.bin", std::span(header).first(0x3FF));
    apply_mods(game, data.path);
    CHECK(log.has("exheader.bin is 1023 bytes, an exheader has 1024"));

    // One flipped bit in this byte makes it another program's header; flipping it again below
    // restores it.
    header[0x12] ^= 1;
    put_file(mod / "exheader.bin", header);
    apply_mods(game, data.path);
    CHECK(log.has("is not this game's exheader"));
    CHECK(game.exheader.stack_size == 0x4001);

    header[0x12] ^= 1;
    header.resize(0x500);
    put_file(mod / "exheader.bin", header);
    apply_mods(game, data.path);
    CHECK(game.exheader.stack_size == 0x9000);
    // The game's byte at 0x0D wins over the mod's 0. The surplus beyond 0x400 bytes does no harm.
    CHECK(read_exheader_override(game, data.path).value().bytes[0x0D] == 1);
    CHECK(code().bytes == packaged_bytes("game.code"));
}

TEST_CASE_FIXTURE(GameWithMods, "a mod's files lie over the game's and over the update's") {
    REQUIRE(load_update(game, packaged_file("extras/update.cia")));
    put_file(mod / "romfs/readme.txt", "modded");
    put_file(mod / "romfs/data/title.bin", "modded");
    apply_mods(game, data.path);
    CHECK(log.has("000400000FACE000: 2 files replaced, 0 added, 0 patched, 0 removed"));
    // The update has one of the two paths, so the other is added to it.
    CHECK(log.has("mods over the update's files: 1 replaced, 1 added, 0 patched, 0 removed"));
    for (const fs::Ncch* partition : {&game, game.update.get()})
        CHECK(files_in_level3(level3_of(*partition)).at("readme.txt") == "modded");
}
