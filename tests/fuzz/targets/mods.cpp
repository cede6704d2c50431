// A mod's folder, with any names and bytes in it, over a game and its update.
// Watches: fs/*.cpp core/boot.cpp core/loader/*.cpp
#include "core/loader/mods.h"
#include "core/boot.h"
#include "fuzz/folders.h"
#include "support/packaged.h"
#include "support/sandbox.h"

#include "core/system.h"

namespace {

// Lays the input out as the mod folder of the packaged game, then boots that game together with
// its packaged update. A boot may be refused, but if it succeeds, the files of the resulting level
// 3 are listed too. The game and its update stay fixed, so the mod is all that differs between
// inputs.
struct Mods : FuzzTarget {
    Seeds seeds() override {
        // Supplies its own extended header and code as replacements in the last two seeds, which
        // therefore start from well-formed contents.
        const fs::Ncch game = open_packaged("game.cxi");
        const auto patch = packaged_bytes("patches/code.ips");
        const Input text = base::bytes_of("text");
        return {
            folder_as_input({{"romfs/data/title.bin", text},
                             {"romfs/new/é.bin", text},
                             {"romfs_ext/data/sound.bin.ips", patch},
                             {"romfs_ext/readme.txt.stub", {}},
                             {"romfs_ext/data/levels.stub", {}}}),
            folder_as_input({{"exefs/code.ips", patch}, {"code.bps", packaged_bytes("patches/code.bps")}}),
            folder_as_input({{"exheader.bin", game.exheader_bytes()}}),
            folder_as_input({{"code.bin", *game.exefs_section(".code")}})};
    }

    void feed(Input input) override {
        lay_out_folder(core::mods_dir(data.path, packaged_program_id), input);
        // The answer is dropped, since an arbitrary folder may or may not count as a mod.
        core::has_mods(data.path, packaged_program_id);
        const auto system = core::boot_console(
            {.data_dir = data.path, .update_file = packaged_file("extras/update.cia"), .recompiled = false},
            packaged_file("game.cxi"));
        if (succeeded(system)) files_in_level3(level3_of(*(*system)->title.game));
    }

    TempFolder data;
};

const Listed<Mods> listed("mods");

} // namespace
