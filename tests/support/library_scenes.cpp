/*
 * Makes library entries and recompile jobs out of plain values, with no game files or compiler
 * behind them. `fill_library` sets the entries first, then marks some by row, and last builds the
 * jobs from those entries, whose names and program ids they copy. Rows are addressed by index, so
 * a change of their order must be carried through to the marks and jobs.
 */
#include "support/library_scenes.h"

#include "base/bytes.h"

using namespace frontend;

LibraryEntry made_up_game(u32 number, std::string name, std::string publisher) {
    Icon icon;
    // Four bytes per pixel, 48 pixels per row. The remainders keep each channel within a byte: red
    // reaches at most 40 + 119 + 2 * 47 = 253, and blue falls no lower than 81.
    for (u32 i = 0; i < icon.size() / 4; ++i) {
        const u32 x = i % 48, y = i / 48;
        const std::array color{40 + number * 67 % 120 + 2 * x, 30 + number * 29 % 130 + 2 * y,
                               230 - number * 43 % 150, 255u};
        std::ranges::copy(color, &icon[4 * i]);
    }
    // The colors of two numbers may coincide, so the number itself overwrites the first two bytes.
    // This tells icons apart up to 65535.
    base::store<u16>(&icon[0], number);
    return {.path = fmt::format("game {}.cci", number),
            .name = std::move(name),
            .program_id = 0x0004000000AB0000u + number,
            .publisher = std::move(publisher),
            .icon = std::make_shared<const Icon>(icon)};
}

RecompileJob made_up_job(const LibraryEntry& game, JobState state) {
    RecompileJob job{game.name, game.program_id};
    // The state is read here because the next step moves it away. A job that has already ended
    // counts as reported.
    job.reported = !is_active(state);
    job.status->with([&](JobStatus& status) { status.state = std::move(state); });
    return job;
}

void fill_library(App& app) {
    app.settings.games = "/home/ada/Documents/Collections/Handheld games";
    auto& entries = app.library.entries;
    entries = {
        made_up_game(0, "Apple Orchard"),
        made_up_game(1, "The Très Long Légende of a Name ## That Goes On: Director's Cut", "Éditions Œil"),
        made_up_game(2, "Cave Runner"),
        made_up_game(3, "Dune Buggy"),
        made_up_game(4, "Even Odds"),
        made_up_game(5, "ひらがなの冒険", ""),
        {.path = "a.3ds", .name = "Half a download", .problem = "Empty, its download may not have finished"},
        {.path = "b.cia",
         .name = "child",
         .problem =
             "A Download Play program, it plays from the Multiplayer window when a host offers its game"},
    };
    entries[0].recompiled = entries[1].recompiled = entries[1].stale = entries[1].has_mods = true;
    entries[1].extras = {.update = ExtraTitle{.version = 0x1020}, .dlc = {{}}};
    // The entry was made with an icon like the others, so it is taken away again.
    entries[5].icon.reset();
    // Settings are found by the key of the program id, not by row.
    app.settings.per_game[title_key(entries[1].program_id)] = {.resolution = 5, .language = Language::korean};

    app.jobs.recompile_jobs = {made_up_job(entries[2], job::Compiling{45, 90}),
                               made_up_job(entries[4], job::Failed{"the disk is full"})};
    // A waiting game is only a path and a program id; it has no job yet.
    app.jobs.recompile_queue = {{entries[3].path, entries[3].program_id}};
}
