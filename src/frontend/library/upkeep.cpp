#include "frontend/library/upkeep.h"

#include <algorithm>

#include "frontend/app.h"
#include "frontend/library/scan.h"
#include "recompiler/abi/library.h"

namespace frontend {

namespace {

/// Loads each title's library, which is why it has a thread of its own.
std::vector<u64> stale_module_check(std::vector<u64> program_ids, const std::stop_token& stop) {
    std::erase_if(program_ids, [&](u64 program_id) {
        const auto library = stop.stop_requested() ? std::nullopt : contract::find_library_file(program_id);
        return !library || !contract::needs_recompile(*library);
    });
    return program_ids;
}

void start_stale_check(App& app) {
    std::vector<u64> recompiled;
    for (const LibraryEntry& entry : app.library.entries)
        if (entry.recompiled) recompiled.push_back(entry.program_id);
    app.library.recompiled_this_run.clear();
    const auto check = [recompiled](std::stop_token stop) { return stale_module_check(recompiled, stop); };
    if (const auto started = app.library.stale_check.start("stale check", check); !started)
        app.ui.message = fmt::format("failed to spawn thread, {}", started.error());
}

} // namespace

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
    app.library.entries = std::move(result->entries);
    app.library.download_play_programs = std::move(result->download_play_programs);
    start_stale_check(app);
}

void take_stale_check_result(LibraryState& library) {
    const auto stale = library.stale_check.poll();
    if (!stale) return;
    for (LibraryEntry& entry : library.entries)
        entry.stale = std::ranges::count(*stale, entry.program_id) > 0 &&
                      std::ranges::count(library.recompiled_this_run, entry.program_id) == 0;
}

} // namespace frontend
