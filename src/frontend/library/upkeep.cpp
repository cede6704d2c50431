/*
 * Runs two background tasks over the games folder and brings their results into `App::library` by
 * polling. A scan lists the folder; taking its result replaces the entries and starts a second
 * task, which compares each installed library of recompiled code with the code its game has now.
 * Both tasks work on copies of what they need from `App`, so neither reads it while a frame
 * changes it.
 */
#include "frontend/library/upkeep.h"

#include <algorithm>

#include "base/file_map.h"
#include "core/loader/loader.h"
#include "core/loader/mods.h"
#include "frontend/app.h"
#include "frontend/library/scan.h"
#include "recompiler/abi/library.h"

namespace frontend {

namespace {

bool code_has_changed(const LibraryEntry& entry, const std::filesystem::path& library,
                      const std::optional<std::filesystem::path>& data_dir) {
    auto game = fs::open_title_image(entry.path);
    // A title that cannot be opened, or whose code cannot be had, counts as unchanged.
    if (!game) return false;
    // The update goes in before the code is asked for, so that the comparison sees the game's code
    // with both its update and its mods.
    if (entry.extras.update) core::load_update(*game, entry.extras.update->path);
    const auto code = core::patched_code(*game, data_dir);
    return code && contract::is_from_other_code(library, code->bytes, game->exheader.text.address);
}

/// Loads each title's library and code, which is why it has a thread of its own.
StaleLibraries stale_module_check(std::span<const LibraryEntry> entries,
                                  const std::optional<std::filesystem::path>& data_dir,
                                  const std::stop_token& stop) {
    StaleLibraries found;
    for (const LibraryEntry& entry : entries) {
        // After a stop request each entry left is skipped as if it had no library, so the loop
        // ends soon without opening another game.
        const auto library =
            stop.stop_requested() ? std::nullopt : contract::find_library_file(entry.program_id);
        if (!library) continue;
        // Such a library has to be made again anyway, so the costly comparison is spared and the
        // entry lands in one list only.
        if (contract::needs_recompile(*library)) {
            found.stale.push_back(entry.path);
            continue;
        }
        // Set only once the comparison has returned, so one that is broken off midway leaves the
        // entry unreported.
        bool changed = false;
        const auto check = [&] {
            base::run_guarded([&] { changed = code_has_changed(entry, *library, data_dir); });
        };
        if (base::survive_shrinking_files(check) && changed) found.changed.push_back(entry.path);
    }
    return found;
}

} // namespace

void start_stale_check(App& app) {
    // The task owns this copy, since a new scan may replace the entries while it runs.
    std::vector<LibraryEntry> recompiled;
    std::ranges::copy_if(app.library.entries, std::back_inserter(recompiled), &LibraryEntry::recompiled);
    const auto check = [recompiled = std::move(recompiled), data_dir = app.data_dir](std::stop_token stop) {
        base::lower_thread_priority();
        return stale_module_check(recompiled, data_dir, stop);
    };
    if (const auto started = app.library.stale_check.start("stale check", check); !started)
        app.ui.message = fmt::format("failed to spawn thread, {}", started.error());
}

void start_library_scan(App& app) {
    if (!app.settings.games) return;
    const auto scan = [folder = *app.settings.games, data_dir = app.data_dir](std::stop_token stop) {
        return library_scan(folder, data_dir, stop);
    };
    if (const auto started = app.library.scan.start("library scan", scan); !started)
        app.ui.message = fmt::format("failed to spawn thread, {}", started.error());
}

void take_scan_result(App& app) {
    auto result = app.library.scan.poll();
    if (!result) return;
    // Replaces the `ScanResult` base alone; the two tasks beside it in `LibraryState` stay. The
    // check has to start afterwards, because it copies the entries.
    static_cast<ScanResult&>(app.library) = std::move(*result);
    start_stale_check(app);
}

void take_stale_check_result(LibraryState& library) {
    const auto stale = library.stale_check.poll();
    if (!stale) return;
    // Both flags are written for every entry, which also clears those of an earlier check. Entries
    // are matched by path because their order may have changed since the check began.
    for (LibraryEntry& entry : library.entries) {
        entry.stale = std::ranges::count(stale->stale, entry.path) > 0;
        entry.changed = std::ranges::count(stale->changed, entry.path) > 0;
    }
}

} // namespace frontend
