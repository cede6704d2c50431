/*
 * Plays a title whose lives fall at a steady rate, and switches cheats while it runs. The tests
 * compare the loss over ten frames, the saved files and the list of loaded cheats. The data folder
 * is set before the boot, so the cheat file lands in the temporary folder.
 */
#include <doctest/doctest.h>

#include "core/cheats/cheat_file.h"
#include "frontend/cheats/commands.h"
#include "frontend/settings/store.h"
#include "support/playing.h"

#include "core/system.h"

namespace {

struct Score : Playing {
    Score() {
        app.data_dir = folder / "data";
        boot("score");
        run_frames(4);
    }

    u32 lives() { return bus_read32(system().memory, 0x00200004); }
    u32 lives_lost_in(u32 frames) {
        const u32 before = lives();
        run_frames(frames);
        return before - lives();
    }
    std::filesystem::path file() {
        return core::cheat_file_path(*app.data_dir, *running_program_id(app.game));
    }
};

} // namespace

TEST_CASE_FIXTURE(Score, "the built-in enhancement works, lasts to the next boot, and can be taken back") {
    CHECK(lives_lost_in(10) == 5);
    // The second call shows that a name is saved once, not twice.
    set_cheat_enabled(app, 0, true);
    set_cheat_enabled(app, 0, true);
    CHECK(frontend::load_settings().settings.enhancements.begin()->second ==
          std::vector<std::string>{"60 FPS"});

    boot("score");
    CHECK(log.has("1 enhancements for this build, rev0, on: 60 FPS"));
    run_frames(4);
    CHECK(lives_lost_in(10) == 10);
    set_cheat_enabled(app, 0, false);
    CHECK(lives_lost_in(10) == 5);
}

TEST_CASE_FIXTURE(Score, "a typed cheat is saved as it will be read, and a reload keeps the enhancements") {
    add_cheat(app, " ", " DD000000 00000001\r\n\n*Hold A\n[Other]\n00200004 00000009\nnonsense");
    CHECK(app.ui.message == "Some of those lines aren't codes like 00000000 00000000, the cheat skips them.");
    // Typed cheats come before the built-in one, so index 0 is the new cheat, named "Cheat 2"
    // because one was there already. Its "[Other]" line is dropped, for it would start another
    // cheat when read.
    set_cheat_enabled(app, 0, true);
    CHECK(*base::read_text_file(file()) ==
          "[Cheat 2]\n*verev_enabled\n*Hold A\nDD000000 00000001\n00200004 00000009\nnonsense\n\n");

    REQUIRE(base::write_file(file(), "[New]\n00200004 00000009"));
    reload_cheats(app);
    REQUIRE(system().cheats.size() == 2);
    CHECK(system().cheats[0].name == "New");
    CHECK(system().cheats[1].name == "60 FPS");

    // The file changes while the list is open.
    REQUIRE(base::write_file(file(), "[Other]\n1\n\n[New]\n00200004 00000009\n"));
    // Index 0 is "New" in the open list but "Other" in the file, so the cheat has to be found by
    // name, not position.
    set_cheat_enabled(app, 0, true);
    CHECK(*base::read_text_file(file()) == "[Other]\n1\n\n[New]\n*verev_enabled\n00200004 00000009\n");
    CHECK(system().cheats.size() == 3);

    // A folder can't be made below a file, so the save has to fail.
    app.data_dir = file();
    set_cheat_enabled(app, 0, true);
    CHECK(app.ui.message->starts_with("The cheats can't be saved: "));
}
