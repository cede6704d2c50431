// A file in the games folder: listed by the library, booted, and loaded as another game's update and add-on.
// Watches: fs/*.cpp core/boot.cpp core/console.cpp core/loader/*.cpp core/kernel/page_pool.cpp
// Watches: core/kernel/lifecycle.cpp memory/map.cpp memory/physical.cpp frontend/library/@(scan|extras).cpp
#include "core/boot.h"
#include "core/run_loop.h"
#include "frontend/library/scan.h"
#include "fuzz/target.h"
#include "support/packaged.h"
#include "support/sandbox.h"

namespace {

// Puts the input into a games folder as a single file and takes it through the library's scan,
// then through a boot. A file that boots by itself is started for a short slice and is done. Any
// other is offered to the packaged game as its update and its add-on at once, and that pair is
// started if it boots. A refusal is a normal outcome; what must hold is that the scan lists the
// file and that the shown texts are UTF-8.
struct Games : FuzzTarget {
    Seeds seeds() override {
        return seeds_of_titles({"packaged/game.cxi", "packaged/game.cci", "packaged/game.cia",
                                "packaged/extras/update.cia", "packaged/extras/dlc.cia"});
    }

    void feed(Input input) override {
        // The name stays the same, so each input replaces the last one and the scan finds exactly
        // one entry.
        const std::filesystem::path file = games / "game.cia";
        put_file(file, input);
        const frontend::ScanResult found = frontend::library_scan(games.path, std::nullopt);
        promised(found.entries.size() == 1, "the library lists every file");
        const frontend::LibraryEntry& entry = found.entries[0];
        // A file without a problem counts as having an empty one, which passes as text.
        promised(base::is_utf8(entry.name) && base::is_utf8(entry.publisher) &&
                     base::is_utf8(entry.problem.value_or("")),
                 "what the library shows is text");

        if (auto system = core::boot_console({.recompiled = false}, file); succeeded(system))
            return start(**system);
        auto system = core::boot_console({.update_file = file, .dlc_files = {file}, .recompiled = false},
                                         packaged_file("game.cxi"));
        if (succeeded(system)) start(**system);
    }

    static void start(core::System& system) {
        constexpr u64 first_cycles = 100;
        promised(base::is_utf8(title_name_of(system)), "a title's name is text");
        run_slice(system, first_cycles);
    }

    TempFolder games;
};

const Listed<Games> listed("games");

} // namespace
