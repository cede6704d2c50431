// Which recompiled code a title gets, at boot and while it runs.
#include <doctest/doctest.h>

#include "base/files.h"
#include "core/boot.h"
#include "core/loader/library.h"
#include "core/loader/mods.h"
#include "frontend/boot/boot.h"
#include "support/fixtures.h"
#include "support/log_capture.h"
#include "support/packaged.h"
#include "support/sandbox.h"

#include "core/system.h"

using namespace core;

namespace {

/// The packaged game, with a folder for libraries and one for mods.
struct Choosing {
    // Reads the configuration anew on each call, so a test changes it or the files and boots
    // again. A boot that fails is not expected, as the result is used unchecked.
    OwnedSystem boot() const { return *boot_console(config, packaged_file("game.cci")); }

    /// The sample libraries are told apart by their generation.
    std::optional<u32> booted_generation() const { return generation_of(*boot()); }

    // No value means that the title is interpreted, because there is no registry of recompiled
    // code.
    static std::optional<u32> generation_of(const System& system) {
        const auto& registry = system.recompiled.registry;
        return registry ? std::optional(registry->code.generation) : std::nullopt;
    }

    /// As an installation does it: a library in use can be moved, but not overwritten.
    static void put_library(const std::filesystem::path& path, int abi, int generation) {
        // The copy of the path matters, as += would otherwise change the name that the new library
        // needs.
        if (base::is_file(path)) REQUIRE(base::rename_file(path, std::filesystem::path(path) += ".old"));
        put_file(path, *base::read_file(sample_library(abi, generation)));
    }

    void add_mod() const {
        using namespace std::string_view_literals;
        // An IPS patch of one record: offset 0x000010, length 1, byte 0x55. The text is split
        // because "\x55E" would be read as one longer number, and the sv suffix keeps the zero
        // bytes from ending it.
        put_file(mods_dir(folder.path, packaged_program_id) / "code.ips", "PATCH\0\0\x10\0\1\x55"
                                                                          "EOF"sv);
    }
    // Stays in the configuration, so it applies to all later boots of the same test.
    void add_update() { config.update_file = packaged_file("extras/update.cia"); }

    // Comes first because the members below take their paths from it.
    TempFolder folder;
    // Has to be set before `installed` asks for the library folder, so that the tests keep to the
    // temporary one.
    ScopedVariable data{"APPDATA", base::path_to_text(folder.path)};
    std::filesystem::path installed =
        *contract::library_dir() / contract::library_file_name(packaged_program_id);
    BootConfig config{.data_dir = folder.path};
    LogCapture log;
};

} // namespace

TEST_CASE_FIXTURE(Choosing, "a library that is named wins over the installed one") {
    // Nothing is installed at this point, so the title is interpreted and the player is told how
    // to change that.
    CHECK_FALSE(booted_generation());
    CHECK(log.has("no recompiled code for 000400000FACE000, interpreting, tolvane build makes it"));
    put_library(installed, 8, newest);
    CHECK(booted_generation() == contract::recomp_generation);
    CHECK(log.has(fmt::format("running recompiled code from {}, 2 entry points, 1 modules",
                              base::path_to_text(installed))));
    CHECK_FALSE(log.has("an older tolvane"));

    config.recompiled_path = sample_library(8, 3);
    CHECK(booted_generation() == 3);
    CHECK(log.has("an older tolvane made "));
    // A folder may be named as well as a file. As long as it has no library for this title, the
    // installed one is used.
    config.recompiled_path = folder / "mine";
    CHECK(booted_generation() == contract::recomp_generation);
    // Generation 2 is older than the installed library, and still wins because it lies in the
    // named folder.
    put_library(folder / "mine" / installed.filename(), 7, 2);
    CHECK(booted_generation() == 2);

    // Replaces the whole configuration, so the named folder is forgotten too.
    config = {.recompiled = false};
    CHECK_FALSE(booted_generation());
}

TEST_CASE_FIXTURE(Choosing, "a library that cannot be trusted is refused, and the title is interpreted") {
    std::string reason;
    // Old enough to be refused with a mod or an update. The first two subcases put something else
    // in its place.
    put_library(installed, 7, 2);
    SUBCASE("too new") {
        put_library(installed, 9, newest);
        reason = ", it was built for version 9 of the interface, this is 8, interpreting everything";
    }
    SUBCASE("damaged") {
        // Can be written straight over the library, since no system has loaded it yet.
        put_file(installed, "not a library");
        reason = "could not load ";
    }
    SUBCASE("too old for a mod") {
        // The update is added too, and the reason still has to name the mod.
        add_mod();
        add_update();
        reason = "a mod changed the game's code and ";
    }
    SUBCASE("too old for an update") {
        add_update();
        reason = "the update changed the game's code and ";
    }
    const OwnedSystem system = boot();
    // Without usable code there are no hints to collect either.
    CHECK_FALSE((system->recompiled.registry || system->recompiled.hints));
    CHECK(log.has(reason));
    // The first letter is left out so that the text matches with a capital or without.
    CHECK(take_player_messages(*system).at(0).find("ecompile it again from the library") !=
          std::string::npos);

    // Swapping in the same file at run time must fail as it did at boot, or the refusal could be
    // got round by touching the library.
    const auto swapped = hot_swap_library(*system, installed);
    REQUIRE_FALSE(swapped);
    CHECK(log.has(swapped.error().message));
    CHECK_FALSE(system->recompiled.registry);
}

TEST_CASE_FIXTURE(Choosing, "code that is linked in serves its own title only, and keeps libraries out") {
    put_library(installed, 8, 3);
    contract::LinkedTitle linked{.program_id = packaged_program_id, .abi = 8, .generation = 2};
    // The configuration holds a pointer, so the changes made to `linked` below count from the next
    // boot on.
    config.linked_title = &linked;
    // The installed library has generation 3, so this answer shows that it was not the one chosen.
    CHECK(booted_generation() == contract::recomp_generation);
    CHECK(log.has("running the recompiled code linked in, 0 entry points, 0 modules"));

    add_update();
    // The installed library must not step in when the linked code is refused, so the title is
    // interpreted.
    CHECK_FALSE(booted_generation());
    CHECK(log.has("the update changed the game's code and the code linked in can't tell where"));
    // The update is still set, but the wrong interface version is what gets reported. In the same
    // way, the wrong title below comes before the version.
    linked.abi = 3;
    CHECK_FALSE(booted_generation());
    CHECK(log.has("could not use the code linked in, it was built for version 3"));
    linked.program_id = 1;
    CHECK_FALSE(booted_generation());
    CHECK(log.has("the code linked in is for title 0000000000000001, not 000400000FACE000"));
}

TEST_CASE_FIXTURE(Choosing, "another title's library has no function left") {
    config.recompiled_path = handmade_library();
    const OwnedSystem system = boot();
    CHECK(log.has("6 functions changed since the game was recompiled"));
    // The library itself is loaded, but the function at the start of the game's code must not be
    // found in it, as the code there is different.
    CHECK((cached_code(*system->recompiled.registry, system->title.game->exheader.text.address) == nullptr));
}

TEST_CASE_FIXTURE(Choosing, "an outdated library brings a notice") {
    put_library(installed, 8, 3);
    // Goes through the front end instead of boot(), so the library is found by its installed place
    // and not by `config`.
    frontend::App app{{}, {}, {}};
    app.settings.hardware_rasterizer = false;
    REQUIRE(start_game(app, packaged_file("game.cci")));
    CHECK(app.ui.message.value().find(" was recompiled by an older version") != std::string::npos);
}

TEST_CASE_FIXTURE(Choosing, "a library that was replaced under its own name is swapped in") {
    // Empty on purpose: doctest runs the whole body once for each subcase, and this run leaves the
    // path unnamed.
    SUBCASE("when none was named") {}
    SUBCASE("when the one that was named is not there") {
        config.recompiled_path = installed.parent_path() / "missing";
    }
    put_library(installed, 8, 3);
    const OwnedSystem system = boot();
    // Noted before the swap, so that the check below can tell that this one hint was written and
    // not lost with the old library.
    note_interpreted_start(*system->recompiled.hints, system->title.game->exheader.text.address);

    // The running system still uses the old file, so put_library() moves it aside before writing
    // the new one.
    put_library(installed, 8, newest);
    CHECK(hot_swap_library(*system, installed));
    CHECK(generation_of(*system) == contract::recomp_generation);
    CHECK(system->recompiled.hints->written == 1);

    // Entered by hand to stand for a module loaded at this address. The code that the library has
    // for "plugin" must then be placed there.
    system->modules.loaded.push_back({.name = "plugin", .base = 0x00200000});
    CHECK(hot_swap_library(*system, handmade_library()));
    CHECK(log.has("recompiled code for plugin runs at 0x00200000"));
}

TEST_CASE_FIXTURE(Choosing, "code that the user chose is not swapped") {
    const contract::LinkedTitle linked{.program_id = packaged_program_id, .abi = 8};
    // The three ways to choose: no recompiled code, linked code, or a named library that exists. A
    // named one that is missing does not count, as the test above shows.
    for (const BootConfig& chosen : {BootConfig{.recompiled = false}, BootConfig{.linked_title = &linked},
                                     BootConfig{.recompiled_path = sample_library(8, 3)}}) {
        config = chosen;
        const OwnedSystem system = boot();
        const auto before = generation_of(*system);
        CHECK(hot_swap_library(*system, sample_library(7, 2))
                  .error()
                  .message.starts_with("the game runs code"));
        // A refused swap must leave the running code as it was, also when there was none.
        CHECK(generation_of(*system) == before);
    }
    // A system without a title gets an error of its own, before the library is looked at.
    System empty({});
    CHECK(hot_swap_library(empty, installed).error().message == "no game is running");
}
